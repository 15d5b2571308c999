/**
 * Translates the status of background work into the label shown to users, and tells whether the
 * work is still unfinished.
 */
const LABELS: Readonly<Record<string, string>> = {
  queued: 'Queued',
  running: 'Running',
  completed: 'Completed',
  failed: 'Failed',
  killed: 'Stopped',
  canceled: 'Canceled',
  interrupted: 'Interrupted',
};

/**
 * A status without an entry is shown unchanged.
 */
export const activityStatusLabel = (status: string): string => LABELS[status] ?? status;

export const isQueuedOrRunning = (status: string): boolean =>
  status === 'queued' || status === 'running';
