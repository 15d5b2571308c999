/** What the user reads in place of the system's own words, such as "fetch failed". */
export const SERVICE_AWAY =
  'The cloud service cannot be reached. Check your connection and try again.';
