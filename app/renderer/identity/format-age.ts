const MINUTE_MS = 60_000;
const HAS_ZONE = /(?:Z|[+-]\d{2}:\d{2})$/;

/** Parses a time from the cloud service. Times without a time zone are in UTC. */
export function parseServiceTimestamp(time: string | null | undefined): number | null {
  if (!time) return null;
  const parsed = Date.parse(HAS_ZONE.test(time) ? time : `${time}Z`);
  return Number.isNaN(parsed) ? null : parsed;
}

/** Returns a text such as "now", "5m", "3h", "2d" or "4mo", or an empty text if the time is invalid. */
export function formatAgeShort(time: string | null | undefined, now = Date.now()): string {
  const since = parseServiceTimestamp(time);
  if (since === null) return '';
  const minutes = Math.floor((now - since) / MINUTE_MS);
  if (minutes < 1) return 'now';
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return `${hours}h`;
  const days = Math.floor(hours / 24);
  return days < 30 ? `${days}d` : `${Math.floor(days / 30)}mo`;
}
