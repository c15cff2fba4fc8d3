// Data of the operator for the legal pages: environment variables of the build, or lines of its `.env` file. Missing ones are
// shown as marked gaps.

const SETTINGS: { [name: string]: [variable: string, what: string] } = {
  name: ['OPERATOR_NAME', '运营者名称'],
  address: ['OPERATOR_ADDRESS', '运营者地址'],
  email: ['OPERATOR_EMAIL', '客服邮箱'],
  siteRecord: ['OPERATOR_SITE_RECORD', '网站备案号'],
  appRecord: ['OPERATOR_APP_RECORD', 'App 备案号'],
  smsProvider: ['OPERATOR_SMS_PROVIDER', '短信服务商'],
  oneKeyProvider: ['OPERATOR_ONE_KEY_PROVIDER', '本机号码认证服务商'],
  oneKeyProviderAddress: ['OPERATOR_ONE_KEY_PROVIDER_ADDRESS', '本机号码认证服务商地址'],
  oneKeyProviderPolicy: ['OPERATOR_ONE_KEY_PROVIDER_POLICY', '本机号码认证服务商隐私政策链接'],
  modelProvider: ['OPERATOR_MODEL_PROVIDER', '大模型服务商'],
  modelProviderAddress: ['OPERATOR_MODEL_PROVIDER_ADDRESS', '大模型服务商地址'],
  modelProviderPolicy: ['OPERATOR_MODEL_PROVIDER_POLICY', '大模型服务商隐私政策链接'],
  speechProvider: ['OPERATOR_SPEECH_PROVIDER', '语音识别服务商'],
  moderationProvider: ['OPERATOR_MODERATION_PROVIDER', '内容安全服务商'],
  moderationProviderAddress: ['OPERATOR_MODERATION_PROVIDER_ADDRESS', '内容安全服务商地址'],
  moderationProviderPolicy: ['OPERATOR_MODERATION_PROVIDER_POLICY', '内容安全服务商隐私政策链接'],
  algorithmRecord: ['OPERATOR_ALGORITHM_RECORD', '算法备案号'],
  modelRecord: ['OPERATOR_MODEL_RECORD', '大模型备案号'],
};

/** Values for {name}, {email} and the other placeholders of the documents. */
export const operatorOf = (env: { [variable: string]: string | undefined }): { [name: string]: string } =>
  Object.fromEntries(Object.entries(SETTINGS).map(([name, [variable, what]]) => [name, env[variable] || `【${what}：由运营者填写】`]));
