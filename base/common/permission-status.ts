/** The status of an agent's step that is waiting for the user's permission. */
export const AWAITS_PERMISSION = 'Waiting for permission';
/** The status of a step that a collaborator has requested and that is waiting for the host's permission. */
export const AWAITS_HOST = 'Waiting for the host';

/**
 * Returns whether the status of a step says that it is waiting for permission. The status may also name the computer on
 * which the user is asked.
 */
export const isAwaitingPermission = (statusText = ''): boolean =>
  statusText.startsWith(AWAITS_PERMISSION) || statusText === AWAITS_HOST;
