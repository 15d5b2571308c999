export const SIDECAR_EXITED_PREFIX = 'vostrel-sidecar exited with code';
export const TIMED_OUT_PREFIX = 'Timed out';
