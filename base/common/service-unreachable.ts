/** Shown to users instead of technical messages such as "fetch failed". */
export const SERVICE_UNREACHABLE =
  'The cloud service cannot be reached. Check your connection and try again.';
