/** What an agent's step says of itself until somebody has allowed it. */
export const AWAITS_PERMISSION = 'Waiting for permission';
/** The permission is awaited from somebody else than whoever wants it. */
export const AWAITS_HOST = 'The host is asked';

/** Also where it names the computer on which the user is asked. */
export const awaitsAnswer = (statusText = ''): boolean =>
  statusText.startsWith(AWAITS_PERMISSION) || statusText === AWAITS_HOST;
