/** What both processes have to tell the user, in the same words. */
export const SERVICE_AWAY =
  'The cloud service cannot be reached. Check your connection and try again.';
export const SESSION_EXPIRED = 'Your session has expired. Please sign in again.';
