/**
 * The prefixes of messages that say why the runtime's process isn't available. The desktop recognizes the messages by
 * them, and shows simpler ones to the user.
 */
export const SIDECAR_EXITED_PREFIX = 'vostrel-sidecar exited with code';
export const TIMED_OUT_PREFIX = 'Timed out';
