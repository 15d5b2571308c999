/**
 * The beginnings of the messages that say why the runtime's process isn't available. The desktop recognizes them, and
 * shows simpler messages to the user.
 */
export const SIDECAR_EXITED_PREFIX = 'vostrel-sidecar exited with code';
export const TIMED_OUT_PREFIX = 'Timed out';
