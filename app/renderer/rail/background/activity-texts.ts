import type { BackgroundTaskSummary } from '../../../shared/background-task';
import type { DelegationRun } from '../../services/cloud/actors/actor-requests';

const joinUnits = (whole: string, remainder: number, unit: string) =>
  remainder === 0 ? whole : `${whole} ${remainder}${unit}`;

/** Formats a duration with its two largest units, such as "1h 2m", "2m 5s" or "45s". */
export function formatActivityElapsed(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000));
  const minutes = Math.floor(seconds / 60);
  if (seconds < 60) return `${seconds}s`;
  if (minutes < 60) return joinUnits(`${minutes}m`, seconds % 60, 's');
  return joinUnits(`${Math.floor(minutes / 60)}h`, minutes % 60, 'm');
}

/** Removes the prefix "read-only" or "response-only" from a subagent's role. Returns “Subagent” if nothing is left. */
export const cleanSubagentRole = (role: string | null): string =>
  (role ?? '').trim().replace(/^(?:read|response)[ -]only(?:\s+|$)/i, '') || 'Subagent';

export const capitalize = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

/** Returns the title of a background task, and its command. The command is empty if it already serves as the title. */
export function getTitleAndCommand({ description, command }: BackgroundTaskSummary): {
  title: string;
  command: string;
} {
  return {
    title: description || command || '(no description)',
    command: description ? command : '',
  };
}

export const getSubagentTitle = ({ title, role }: DelegationRun): string =>
  title || role || 'Subagent';
