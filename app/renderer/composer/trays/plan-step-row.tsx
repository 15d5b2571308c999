/*
 * Renders one plan step as a list item: an icon for its status, a status text for screen readers,
 * the step's text and, if given, its priority. The icon depends on the status alone, while the
 * hidden text also considers whether the step is active.
 */
import { Circle, CircleCheck } from 'lucide-react';
import type { TodoItem } from '../../conversation/rows/timeline-block';
import { Icon, OverflowTooltip } from '../../kit';

const statusTexts = { pending: 'Pending', in_progress: 'In progress', completed: 'Completed' };

/**
 * Turns anything but a string into '', which the row treats as absent: no priority badge and no
 * data-step-id.
 */
const toText = (value: unknown) => (typeof value === 'string' ? value : '');

function StatusIcon({ status }: Pick<TodoItem, 'status'>) {
  if (status === 'in_progress') return <span className="u-plan-step__half" aria-hidden="true" />;
  return <Icon icon={status === 'completed' ? CircleCheck : Circle} size={16} />;
}

/** A step of the agent's plan. */
export function PlanStepRow({ item, isActive }: { item: TodoItem; isActive: boolean }) {
  const { status = 'pending', content = '' } = item;
  const priority = toText(item.priority);
  // A step can be in progress without being active. The hidden text then says "Started" instead of
  // "In progress".
  const isStarted = status === 'in_progress' && !isActive;
  return (
    <li
      className={`u-plan-step__row u-plan-step__row--${status}`}
      data-testid="plan-step-row"
      data-step-id={toText(item.id) || undefined}
    >
      <StatusIcon status={status} />
      <span className="visually-hidden">
        {isStarted ? 'Started' : (statusTexts[status] ?? statusTexts.pending)}:{' '}
      </span>
      <OverflowTooltip className="u-plan-step__text" label={content} side="top">
        {content}
      </OverflowTooltip>
      {priority && (
        <span className={`u-plan-step__priority u-plan-step__priority--${priority}`}>
          {priority}
        </span>
      )}
    </li>
  );
}
