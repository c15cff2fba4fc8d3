// Settings of the operator, read from environment variables when the site is built.

const env = import.meta.env as { [name: string]: string | undefined };

export const SITE_RECORD = env.OPERATOR_SITE_RECORD || '【网站备案号：由运营者填写】';
/** The app's id in the Android markets. */
export const ANDROID_APP = env.VITE_ANDROID_APP_ID || '';
/** The address of the Android package, and the folder with all its versions. */
export const ANDROID_PACKAGE = env.VITE_ANDROID_PACKAGE || '';
export const ANDROID_MIRROR = env.VITE_ANDROID_MIRROR || '';
export const SLOGAN = '专心谈话，其余交给我们。';
