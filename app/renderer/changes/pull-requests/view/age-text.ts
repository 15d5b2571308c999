import { formatAgeShort } from '../../../identity/short-age';

/** "now" or "5m ago"; empty where the time can't be read. */
export function ageText(time: string | null | undefined): string {
  const age = formatAgeShort(time);
  return age && age !== 'now' ? `${age} ago` : age;
}
