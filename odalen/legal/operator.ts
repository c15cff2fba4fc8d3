// What only the operator of the service can say. Each is an environment variable at build time; until it is given, the
// pages show a marked gap instead of a made-up answer.

const gap = (what: string) => `【${what}：由运营者填写】`;
const setting = (name: string, what: string) => process.env[name] || gap(what);

/** Used in the documents as {name}, {email} and so on. */
export const operator: { [name: string]: string } = {
  name: setting('OPERATOR_NAME', '运营者名称'),
  address: setting('OPERATOR_ADDRESS', '运营者地址'),
  email: setting('OPERATOR_EMAIL', '客服邮箱'),
  siteRecord: setting('OPERATOR_SITE_RECORD', '网站备案号'),
  appRecord: setting('OPERATOR_APP_RECORD', 'App 备案号'),
  smsProvider: setting('OPERATOR_SMS_PROVIDER', '短信服务商'),
  oneKeyProvider: setting('OPERATOR_ONE_KEY_PROVIDER', '本机号码认证服务商'),
  modelProvider: setting('OPERATOR_MODEL_PROVIDER', '大模型服务商'),
  speechProvider: setting('OPERATOR_SPEECH_PROVIDER', '语音识别服务商'),
  moderationProvider: setting('OPERATOR_MODERATION_PROVIDER', '内容安全服务商'),
  algorithmRecord: setting('OPERATOR_ALGORITHM_RECORD', '算法备案号'),
  modelRecord: setting('OPERATOR_MODEL_RECORD', '大模型备案号'),
};
