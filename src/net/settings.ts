// Deployment settings. Each can be given at build time as an environment variable of the name shown.

/** The client app key that the service accepts (VITE_APP_KEY). */
export const APP_KEY: string = import.meta.env.VITE_APP_KEY || 'ak_brisolent_q7_4185';

/** The service's public origin, used inside a native shell that names none (VITE_PRODUCTION_ORIGIN). */
export const PRODUCTION_ORIGIN: string = import.meta.env.VITE_PRODUCTION_ORIGIN || '';

/** Where people learn about the product (VITE_HOME_PAGE). */
export const HOME_PAGE: string = import.meta.env.VITE_HOME_PAGE || '/';

/** Where people write to the operator (OPERATOR_EMAIL). */
export const SUPPORT_EMAIL: string = (import.meta.env as { [name: string]: string | undefined }).OPERATOR_EMAIL || '【客服邮箱：由运营者填写】';

export const API_PREFIX = '/api/v1/kestrix/';
