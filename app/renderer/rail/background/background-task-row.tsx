/*
 * Maps a background task to the generic activity row: title and command come from its summary, and
 * the stop control depends on whether it is still running.
 */
import { ActivityAvatar } from '../../transcript/turn/activity-avatar';
import { commandActivityIcon } from '../../transcript/turn/command-activity-icon';
import { getTitleAndCommand } from './activity-texts';
import { BackgroundActivityRow } from './background-activity-row';
import type { StopControl } from './background-activity-status';
import { type BackgroundTaskEntry, isRunningTask } from './background-tasks';

/**
 * Returns null for a task that isn't running, so there is nothing to stop. While a stop request is
 * in progress, the control remains but is marked as pending. The panel uses this for the page of a
 * single task too, so the list and the page agree.
 */
export const createStopControl = (
  task: BackgroundTaskEntry,
  stop: () => void,
): StopControl | null => (isRunningTask(task) ? { pending: task.stopping, action: stop } : null);

interface BackgroundTaskRowProps {
  task: BackgroundTaskEntry;
  onOpen(): void;
  onStop(): void;
}

/** A background task in the list of background work. */
export function BackgroundTaskRow({ task, onOpen, onStop }: BackgroundTaskRowProps) {
  const { summary } = task;
  const { title, command } = getTitleAndCommand(summary);
  return (
    <BackgroundActivityRow
      activity={{
        status: summary.status,
        title,
        description: <code>{command}</code>,
        descriptionText: command,
        avatar: (
          <ActivityAvatar
            icon={commandActivityIcon(title, summary.command)}
            seed={summary.taskId}
          />
        ),
        start: summary.startedAt,
        end: summary.endedAt,
      }}
      open={{ onOpen }}
      stop={createStopControl(task, onStop)}
    />
  );
}
