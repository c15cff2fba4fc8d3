/** A pattern in the user's behaviour towards others, found by the service. */
export interface Pattern {
  kind?: string;
  severity?: string;
  text?: string;
  evidence_record_ids?: string[];
}

const KINDS: { [kind: string]: string } = {
  recurring_avoidance: '反复回避',
  broken_commitment: '承诺违约',
  reversal_streak: '决策反复',
  silent_attendee: '沉默参会',
  topic_drift: '话题漂移',
  person_attitude: '人物态度',
  communication_style: '沟通风格',
  avoidance_escalation: '回避升级',
  reaffirm_stale_decision: '决策重申',
};

export const patternName = (kind = ''): string => (Object.hasOwn(KINDS, kind) ? KINDS[kind]! : '行为模式');
