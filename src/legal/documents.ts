/** File name and title of each legal page. */
export const LEGAL_DOCUMENTS = {
  privacy: ['privacy', '隐私政策'],
  terms: ['terms', '用户协议'],
  permissions: ['permissions', '权限申请与使用说明'],
  collect: ['collect-list', '个人信息收集与共享清单'],
  deletion: ['account-deletion', '账号注销规则'],
  minors: ['minors', '未成年人个人信息保护规则'],
  algorithm: ['algorithm-service', '算法与模型服务说明'],
  licenses: ['licenses', '开源软件许可'],
} as const;

/**
 * Derived from the keys, not the file names: "collect" is a kind, "collect-list" isn't. A new row
 * above extends the type.
 */
export type LegalKind = keyof typeof LEGAL_DOCUMENTS;
