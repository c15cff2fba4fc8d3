// What differs from one operator to the next, given as environment variables when the site is built.

const gap = (what: string) => `【${what}：由运营者填写】`;
const env = import.meta.env as { [name: string]: string | undefined };

export const SUPPORT_EMAIL = env.OPERATOR_EMAIL || gap('客服邮箱');
export const SITE_RECORD = env.OPERATOR_SITE_RECORD || gap('网站备案号');
/** The app's id in the Android markets. */
export const ANDROID_APP = env.VITE_ANDROID_APP_ID || '';
export const SLOGAN = '专心谈话，其余交给我们。';
