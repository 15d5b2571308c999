import type { ReactNode } from 'react';
import { OverflowTooltip } from '../../kit';
import { activityStatusLabel } from './activity-status';
import { BackgroundActivityStatus, type StopControl } from './background-activity-status';

interface BackgroundActivityRowProps {
  activity: {
    status: string;
    title: string;
    description: ReactNode;
    /** The description in full. */
    descriptionText: string;
    meta?: ReactNode;
    avatar: ReactNode;
    elapsed: string;
  };
  open: {
    disabled?: boolean;
    onOpen(): void;
    /** Reads ahead what a click would show. */
    prefetch?(): void;
  };
  stop: StopControl | null;
  /** Stands under the row. */
  children?: ReactNode;
}

/** One command or agent in the list. */
export function BackgroundActivityRow({
  activity,
  open,
  stop,
  children,
}: BackgroundActivityRowProps) {
  const { status, title, description, descriptionText, meta, avatar, elapsed } = activity;
  return (
    <li className="activity-row">
      {avatar}
      <button
        type="button"
        className="activity-row__text"
        aria-label={`${title}, ${activityStatusLabel(status)}. Open details`}
        disabled={open.disabled}
        onClick={open.onOpen}
        onFocus={open.prefetch}
      >
        <OverflowTooltip label={title} className="activity-row__title">
          {title}
        </OverflowTooltip>
        {meta && <span className="activity-row__meta">{meta}</span>}
        {descriptionText && (
          <OverflowTooltip label={descriptionText} className="activity-row__description">
            {description}
          </OverflowTooltip>
        )}
      </button>
      <span className="activity-row__state">
        <BackgroundActivityStatus status={status} title={title} stop={stop} />
        {elapsed && <small title={`Elapsed ${elapsed}`}>{elapsed}</small>}
      </span>
      {children}
    </li>
  );
}
