import { type DragEvent, memo, type ReactNode, useDeferredValue, useState } from 'react';
import { classNames } from '../../kit';
import type { Task, TaskStatus } from './task';
import { TASK_DRAG_TYPE, TaskCard } from './task-card';
import { TaskStatusIcon, taskStatusLabels } from './task-status';

interface TaskStatusColumnProps {
  status: TaskStatus;
  tasks: readonly Task[];
  /** False until the first list of tasks has loaded, so that no wrong count is shown. */
  isCounted: boolean;
  busyTaskIds: ReadonlySet<string>;
  selectedTaskId: string | null;
  drawerId: string;
  onSelect(taskId: string): void;
  onFocus(card: HTMLElement): void;
  onDropTask(taskId: string, status: TaskStatus): void;
  /** Shown below the cards. */
  children?: ReactNode;
}

/**
 * The number of cards that are rendered at once, which is more than fit on the screen. Rendering the others at the same
 * time would block the window.
 */
const DRAWN_AT_ONCE = 12;

const isTaskDrag = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes(TASK_DRAG_TYPE);

export const TaskStatusColumn = memo(function TaskStatusColumn({
  status,
  tasks,
  isCounted,
  busyTaskIds,
  selectedTaskId,
  drawerId,
  onSelect,
  onFocus,
  onDropTask,
  children,
}: TaskStatusColumnProps) {
  const [isOver, setIsOver] = useState(false);
  const renderedCount = useDeferredValue(Number.POSITIVE_INFINITY, DRAWN_AT_ONCE);
  const label = taskStatusLabels[status];
  return (
    <section
      className={classNames('task-column', isOver && 'is-over')}
      aria-label={label}
      onDragOver={(event) => {
        if (!isTaskDrag(event)) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'move';
        setIsOver(true);
      }}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        // The browser also fires `dragleave` when the pointer moves from the column onto one of its cards.
        if (!currentTarget.contains(relatedTarget as Node | null)) setIsOver(false);
      }}
      onDrop={(event) => {
        setIsOver(false);
        if (!isTaskDrag(event)) return;
        event.preventDefault();
        onDropTask(event.dataTransfer.getData(TASK_DRAG_TYPE), status);
      }}
    >
      <h3>
        <TaskStatusIcon status={status} />
        {label}
        {isCounted && <small>{tasks.length}</small>}
      </h3>
      {tasks.slice(0, renderedCount).map((task) => (
        <TaskCard
          key={task.id}
          task={task}
          isBusy={busyTaskIds.has(task.id)}
          isSelected={task.id === selectedTaskId}
          drawerId={drawerId}
          onSelect={onSelect}
          onFocus={onFocus}
        />
      ))}
      {children}
    </section>
  );
});
