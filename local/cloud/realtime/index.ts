export type { Realtime } from './contract';
export { createRealtimeServer } from './realtime';
