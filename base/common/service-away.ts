/** The message for the user that replaces technical ones such as "fetch failed". */
export const SERVICE_AWAY =
  'The cloud service cannot be reached. Check your connection and try again.';
