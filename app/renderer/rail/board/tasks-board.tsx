/*
 * Draws a project's task store as a board: a column for each status, the field for a new task in
 * the backlog column, and beside the columns either the drawer of the selected task or the unsaved
 * text of a task that has gone. State comes down from the store and changes go back through its
 * methods, while drafts and the queue of new tasks live in modules outside the component and so
 * outlast it. Focus is moved by hand, in layout effects that run once the new DOM is in place.
 */
import { ListPlus, RefreshCw } from 'lucide-react';
import {
  type ReactNode,
  useCallback,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { Button, ErrorBanner, Icon, PanelSkeleton, ShortcutTooltip } from '../../kit';
import {
  createFocusRestorePoint,
  type FocusRestorePoint,
  returnFocusTo,
} from '../../kit/focus-place';
import { useRestorePreviousFocusWhenDone } from '../../kit/use-return-focus-after';
import { NewTaskField } from './new-task-field';
import { newTaskQueue } from './new-task-queue';
import { TASK_STATUSES, type TaskStatus } from './task';
import { TaskDetailsDrawer } from './task-details-drawer';
import { taskDrafts } from './task-drafts';
import { TaskStatusColumn } from './task-status-column';
import type { TaskStore } from './task-store';
import { useTaskBoard } from './task-store-context';
import { UnsavedTaskText } from './unsaved-task-text';
import './tasks-board.css';

interface HeaderActionsProps {
  /**
   * Only makes the icon spin. Both buttons stay clickable while the board loads.
   */
  isLoading: boolean;
  onRefresh(): void;
  onNewTask(): void;
}

const HeaderActions = ({ isLoading, onRefresh, onNewTask }: HeaderActionsProps) => (
  <div className="tasks-board__actions">
    <ShortcutTooltip label="New task">
      <Button
        variant="ghost"
        size="icon-sm"
        className="icon-button"
        aria-label="New task"
        onClick={onNewTask}
      >
        <Icon icon={ListPlus} />
      </Button>
    </ShortcutTooltip>
    <ShortcutTooltip label="Refresh Board">
      <Button
        variant="ghost"
        size="icon-sm"
        className="icon-button"
        aria-label="Refresh Board"
        onClick={onRefresh}
      >
        <Icon icon={RefreshCw} className={isLoading ? 'is-spinning' : undefined} />
      </Button>
    </ShortcutTooltip>
  </div>
);

interface TasksBoardProps {
  projectId: string;
  store: TaskStore;
  /**
   * Needs a stable identity, because effects depend on it. A new function on each render would
   * publish the buttons again each time, and could loop if it sets state in the parent.
   */
  onHeaderActionsChange(actions: ReactNode): void;
}

/** The tasks of a project in one column for each status. */
export function TasksBoard({ projectId, store, onHeaderActionsChange }: TasksBoardProps) {
  const board = useTaskBoard(store);
  const { tasks, loaded, isRead, busyTaskIds } = board;
  // Opens the task whose text the user was editing when the board was last closed.
  const [selectedId, setSelectedId] = useState(() => taskDrafts.findLastEditedTaskId(projectId));
  const [isAdding, setIsAdding] = useState(false);
  // The snapshot is a boolean, so typing renders the board again only when the title changes
  // between empty and not empty.
  const hasTitle = useSyncExternalStore(
    taskDrafts.subscribe,
    () => taskDrafts.getNewTitle(projectId) !== '',
  );
  // Shows the field while it contains an unsaved title, for example after a task couldn't be added.
  if (hasTitle && !isAdding) setIsAdding(true);
  useRestorePreviousFocusWhenDone(isAdding);
  // Whatever `resumeSending` returns becomes the cleanup of this effect, so the arrow function has
  // to keep returning it.
  useEffect(
    () => newTaskQueue.resumeSending(projectId, (task) => store.createTask(projectId, task)),
    [projectId, store],
  );
  const drawerId = useId();
  const element = useRef<HTMLDivElement>(null);
  const selected = tasks.find(({ id }) => id === selectedId);
  // Waits for `isRead`, because a restored `selectedId` has no match in a list that hasn't been
  // read yet, which doesn't mean that the task was removed.
  const lostEdit =
    selectedId && !selected && isRead ? taskDrafts.edit({ id: selectedId, projectId }) : null;

  useEffect(() => {
    onHeaderActionsChange(
      <HeaderActions
        isLoading={!loaded}
        onRefresh={() => void store.refresh()}
        onNewTask={() => {
          setIsAdding(true);
          // `autoFocus` has no effect if the field is already open.
          element.current?.querySelector<HTMLElement>('.new-task textarea')?.focus();
        }}
      />,
    );
  }, [loaded, store, onHeaderActionsChange]);
  // Kept apart from the effect above, so that a change of `loaded` replaces the buttons without
  // first clearing them.
  useEffect(() => () => onHeaderActionsChange(null), [onHeaderActionsChange]);

  // Compares the ids in code instead of putting them into a selector, so an id with special
  // characters needs no escaping. Does nothing if no card matches.
  const focusCard = useCallback((taskId: string) => {
    const cards = element.current?.querySelectorAll<HTMLElement>('[data-task-id]') ?? [];
    const card = [...cards].find(({ dataset }) => dataset.taskId === taskId);
    card?.focus({ preventScroll: true });
  }, []);

  // Carries the id from `close` to the layout effect below, which runs after `selectedId` has
  // become null. Discarding lost text doesn't set it, so no card is looked for then.
  const closingTaskId = useRef<string | null>(null);
  const close = () => {
    closingTaskId.current = selectedId;
    setSelectedId(null);
  };
  useLayoutEffect(() => {
    if (selectedId || !closingTaskId.current) return;
    focusCard(closingTaskId.current);
    closingTaskId.current = null;
  }, [selectedId, focusCard]);

  // The card that last had the focus. It gets the focus again after it has moved to another column. If it was archived,
  // the next card gets the focus instead.
  const focusedCard = useRef<FocusRestorePoint | null>(null);
  const rememberFocus = useCallback((card: HTMLElement) => {
    focusedCard.current = createFocusRestorePoint(card);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a card can only disappear when `tasks` changes
  useLayoutEffect(() => {
    const card = focusedCard.current;
    if (!card || card.element.isConnected) return;
    // Cleared before the focus moves, because focusing a card can call `rememberFocus`, and
    // clearing afterwards would erase the new entry.
    focusedCard.current = null;
    // The browser falls back to the body when the focused element is removed. If anything else has
    // the focus, the user has moved on and keeps it.
    if (document.activeElement !== document.body) return;
    focusCard(card.element.dataset.taskId ?? '');
    // Still on the body means that no card has this id any more, so the restore point decides.
    if (document.activeElement === document.body) returnFocusTo(card);
  }, [tasks, focusCard]);

  const drop = useCallback(
    (taskId: string, status: TaskStatus) => {
      // Reads the state at the moment of the drop, so the callback stays the same between renders
      // and still sees the latest tasks. Unknown and busy tasks are ignored.
      const { tasks: current, busyTaskIds: busy } = store.getState();
      const task = current.find(({ id }) => id === taskId);
      if (task && !busy.has(taskId)) void store.moveTask(task, status);
    },
    [store],
  );

  const error = board.changeError ?? board.loadError;
  const refusedTask = board.changeError && tasks.find(({ id }) => id === board.refusedTaskId);
  const getErrorAction = () => {
    if (board.loadError) return { label: 'Try again', onClick: () => void store.refresh() };
    // No button if the task has gone or is already open in the drawer. Both values come from the
    // same `tasks` array, so comparing references is enough.
    if (!refusedTask || refusedTask === selected) return;
    const show = () => {
      focusCard(refusedTask.id);
      setSelectedId(refusedTask.id);
    };
    return { label: `Show ${refusedTask.displayId}`, onClick: show };
  };
  // Only replaces the board when there is nothing to show: an error or existing tasks keep it on
  // screen. Hooks must stay above this return, since React needs the same ones in each render.
  if (!loaded && !error && tasks.length === 0) {
    return <PanelSkeleton label="Loading tasks" variant="board" count={3} />;
  }
  return (
    <div ref={element} className="tasks-board">
      {error && <ErrorBanner title={error} action={getErrorAction()} />}
      <div className="tasks-board__inner">
        <div className="tasks-board__columns">
          {TASK_STATUSES.map((status) => (
            <TaskStatusColumn
              key={status}
              status={status}
              tasks={board.byStatus[status]}
              isCounted={isRead}
              busyTaskIds={busyTaskIds}
              selectedTaskId={selected?.id ?? null}
              drawerId={drawerId}
              onSelect={setSelectedId}
              onFocus={rememberFocus}
              onDropTask={drop}
            >
              {status === 'backlog' && isAdding && (
                <NewTaskField
                  projectId={projectId}
                  onAdd={(task) => store.createTask(projectId, task)}
                  onClose={() => setIsAdding(false)}
                />
              )}
              {status === 'backlog' && !isAdding && isRead && tasks.length === 0 && (
                <div className="tasks-board__empty">
                  <p>
                    Plan this project’s tasks here. You, your agents and your collaborators can all
                    see them.
                  </p>
                  <Button size="sm" onClick={() => setIsAdding(true)}>
                    Add a task
                  </Button>
                </div>
              )}
            </TaskStatusColumn>
          ))}
        </div>
        {selectedId && lostEdit && (
          <UnsavedTaskText
            edit={lostEdit}
            onDiscard={() => {
              // Drops the draft too. Otherwise, the removed task could be selected again when the
              // board next opens.
              taskDrafts.keepEdit({ id: selectedId, projectId }, null);
              setSelectedId(null);
            }}
          />
        )}
        {selected && (
          <TaskDetailsDrawer
            key={selected.id}
            elementId={drawerId}
            task={selected}
            isBusy={busyTaskIds.has(selected.id)}
            onClose={close}
            onArchive={() => {
              close();
              store.archiveTask(selected);
            }}
            onMove={(status) => {
              close();
              void store.moveTask(selected, status);
            }}
            onUpdate={(patch) => void store.updateTask(selected, patch)}
          />
        )}
      </div>
    </div>
  );
}
