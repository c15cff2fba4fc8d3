// What differs from one operator to the next, given as environment variables when the site is built.

const env = import.meta.env as { [name: string]: string | undefined };

export const SITE_RECORD = env.OPERATOR_SITE_RECORD || '【网站备案号：由运营者填写】';
/** The app's id in the Android markets. */
export const ANDROID_APP = env.VITE_ANDROID_APP_ID || '';
export const SLOGAN = '专心谈话，其余交给我们。';
