import { formatAgeShort } from '../../../identity/format-age';

/** Formats the age of something, such as "now" or "5m ago". Returns an empty string if the time is invalid. */
export function formatTimeAgo(time: string | null | undefined): string {
  const age = formatAgeShort(time);
  return age && age !== 'now' ? `${age} ago` : age;
}
