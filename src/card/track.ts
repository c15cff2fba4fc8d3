import { track as count } from '../core/track';

export const track = (event: string, props: object = {}) => count('pen', event, props);
