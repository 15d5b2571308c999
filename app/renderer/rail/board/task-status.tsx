/*
 * Gives each task status its label and icon. Both tables are keyed by `TaskStatus`, so a new
 * status doesn't compile until it has an entry in each.
 */
import { CircleCheck, CircleDashed, CircleDot, CircleEllipsis } from 'lucide-react';
import { Icon, type IconGlyph } from '../../kit';
import type { TaskStatus } from './task';

export const taskStatusLabels: Record<TaskStatus, string> = {
  backlog: 'Backlog',
  in_progress: 'In Progress',
  review: 'Review',
  done: 'Done',
};

const icons: Record<TaskStatus, IconGlyph> = {
  backlog: CircleDashed,
  in_progress: CircleDot,
  review: CircleEllipsis,
  done: CircleCheck,
};

export const TaskStatusIcon = ({ status }: { status: TaskStatus }) => (
  <Icon icon={icons[status]} className={`task-status-icon task-status-icon--${status}`} />
);
