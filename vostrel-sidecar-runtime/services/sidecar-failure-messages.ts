/**
 * The beginnings of the messages that say why the agent runtime isn't available. The desktop recognizes these messages
 * by them, and shows simpler ones to the user instead.
 */
export const SIDECAR_EXITED_PREFIX = 'vostrel-sidecar exited with code';
export const TIMED_OUT_PREFIX = 'Timed out';
