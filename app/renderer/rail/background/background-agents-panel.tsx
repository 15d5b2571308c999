/*
 * Draws the rail's list of background commands and subagent runs, or the page of the one that was
 * opened. Both sources are turned into items of one shape and split by status into two groups. A
 * click on a row stores just its kind and ID; each render looks the entry up again, so an open
 * page follows the newest data. Opening a task also subscribes to its output, as long as it stays
 * selected and the panel is active.
 */
import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react';
import { preloadConversation } from '../../conversation/thread/preload-conversation';
import { EmptyState, PanelSkeleton, RailListSection } from '../../kit';
import type { RightRailBodyProps } from '../../screen-interfaces';
import { isQueuedOrRunning } from './activity-status';
import { getTitleAndCommand } from './activity-texts';
import { BackgroundActivityPage } from './background-activity-page';
import { BackgroundTaskLog } from './background-task-log';
import { BackgroundTaskRow, createStopControl } from './background-task-row';
import { useBackgroundTasksAndAgents } from './background-work';
import { SubagentActivityRow } from './subagent-activity-row';
import { SubagentDetailPage } from './subagent-detail-page';
import './background-agents-panel.css';

/**
 * Gives tasks and runs one shape, so they can be grouped without knowing their source. `row` must
 * already carry a React key, because `ItemGroup` puts it into the list as it is.
 */
interface Item {
  id: string;
  status: string;
  row: ReactNode;
}

type Selection = { kind: 'task' | 'agent'; id: string } | null;

function ItemGroup({ label, items }: { label: string; items: Item[] }) {
  if (items.length === 0) return null;
  return (
    <RailListSection label={label} count={items.length}>
      <ul>{items.map(({ row }) => row)}</ul>
    </RailListSection>
  );
}

/** Lists the background tasks and subagents of the chat on screen, or shows a single one of them. */
export function BackgroundAgentsPanel({
  isPanelActive,
}: Pick<RightRailBodyProps, 'isPanelActive'>) {
  const client = useQueryClient();
  const { tasks, delegated, modelCatalog, conversationId, isElsewhere } =
    useBackgroundTasksAndAgents();
  // React compares snapshots by identity, so `getTasks` has to return the same array until the
  // tasks change. Building a new one on each call would render endlessly.
  const entries = useSyncExternalStore(tasks.subscribe, tasks.getTasks);
  const [selection, setSelection] = useState<Selection>(null);
  const goBack = () => setSelection(null);

  // Subscribes only to the output of the task that is on screen.
  const openTaskId = selection?.kind === 'task' ? selection.id : null;
  // Going from task A to task B first collapses A, because the cleanup still holds the old ID, and
  // then expands B. Deactivating the panel collapses the task but keeps the selection, so
  // reactivating it subscribes again.
  useEffect(() => {
    if (!isPanelActive || !openTaskId) return;
    tasks.expand(openTaskId);
    return () => tasks.collapse(openTaskId);
  }, [tasks, isPanelActive, openTaskId]);

  // If the selected task has been removed in the meantime, nothing matches and the list appears
  // again, although the selection is still set.
  const task = entries.find(({ summary }) => summary.taskId === openTaskId);
  if (task) {
    const { title, command } = getTitleAndCommand(task.summary);
    return (
      <BackgroundActivityPage
        title={title}
        status={task.summary.status}
        stop={createStopControl(task, () => void tasks.stop(task.summary.taskId))}
        onBack={goBack}
      >
        {command && <pre className="activity-command">{command}</pre>}
        <BackgroundTaskLog key={openTaskId} task={task} />
      </BackgroundActivityPage>
    );
  }
  // The key remounts the page for another run, so local state doesn't carry over.
  const run = delegated.runs.find(({ id }) => selection?.kind === 'agent' && id === selection.id);
  if (run) return <SubagentDetailPage key={run.id} run={run} onBack={goBack} />;

  const items: Item[] = [
    ...entries.map((entry) => {
      const { taskId: id, status } = entry.summary;
      const open = () => setSelection({ kind: 'task', id });
      const stop = () => void tasks.stop(id);
      const row = <BackgroundTaskRow key={id} task={entry} onOpen={open} onStop={stop} />;
      return { id, status, row };
    }),
    ...delegated.runs.map((run) => ({
      id: run.id,
      status: run.status,
      row: (
        <SubagentActivityRow
          key={run.id}
          run={run}
          modelCatalog={modelCatalog}
          onOpen={() => setSelection({ kind: 'agent', id: run.id })}
          onPrefetch={(childId) =>
            void preloadConversation(client, childId, {
              getProtectedConversationId: () => conversationId,
            }).catch(() => {})
          }
        />
      ),
    })),
  ];
  // Loading matters only while there is nothing to list: a single known task is shown even if the
  // runs are still loading.
  if (items.length === 0) {
    return delegated.isLoading ? (
      <PanelSkeleton label="Loading background agents" variant="list" count={4} />
    ) : (
      <EmptyState
        kind="subagents"
        title="No background agents yet"
        description={
          isElsewhere
            ? 'Subagents will appear here. Background commands only appear on the computer where this chat runs.'
            : 'Delegated work and background commands will appear here.'
        }
      />
    );
  }
  // The two filters are exact opposites, so no item is lost or shown twice. Within a group, tasks
  // come before runs.
  return (
    <div className="activity-list">
      <ItemGroup
        label="In progress"
        items={items.filter(({ status }) => isQueuedOrRunning(status))}
      />
      <ItemGroup
        label="Completed"
        items={items.filter(({ status }) => !isQueuedOrRunning(status))}
      />
    </div>
  );
}
