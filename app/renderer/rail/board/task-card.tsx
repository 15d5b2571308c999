/*
 * Shows a task as a button that can be selected, focused and dragged. A drag carries only the
 * task's id, and a busy task can't be dragged but can still be selected.
 */
import { memo } from 'react';
import { BusyRing } from '../../identity/busy-ring';
import type { Task } from './task';

/**
 * A custom type lets a drop target tell a dragged task from dragged text or files.
 */
export const TASK_DRAG_TYPE = 'application/x-vostrel-task-id';

/**
 * The callbacks must stay the same functions between renders, or the memoized card renders again
 * each time.
 */
interface TaskCardProps {
  task: Task;
  isBusy: boolean;
  isSelected: boolean;
  drawerId: string;
  onSelect(taskId: string): void;
  onFocus(card: HTMLElement): void;
}

/** A task on the board. It is memoized, so that only the cards of changed tasks render again. */
export const TaskCard = memo(function TaskCard({
  task,
  isBusy,
  isSelected,
  drawerId,
  onSelect,
  onFocus,
}: TaskCardProps) {
  return (
    <button
      type="button"
      className="task-card"
      data-task-id={task.id}
      draggable={!isBusy}
      aria-busy={isBusy || undefined}
      aria-expanded={isSelected}
      aria-controls={isSelected ? drawerId : undefined}
      onClick={() => onSelect(task.id)}
      onFocus={({ currentTarget }) => onFocus(currentTarget)}
      onDragStart={({ dataTransfer }) => {
        dataTransfer.effectAllowed = 'move';
        dataTransfer.setData(TASK_DRAG_TYPE, task.id);
      }}
    >
      <span className="task-id">{task.displayId}</span>
      <span className="task-card__title">{task.title}</span>
      {isBusy && <BusyRing />}
    </button>
  );
});
