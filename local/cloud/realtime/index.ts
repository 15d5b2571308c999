export type { Realtime } from './contract';
export { createRealtime } from './realtime';
