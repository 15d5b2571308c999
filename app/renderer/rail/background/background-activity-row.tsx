import { type ReactNode, useId } from 'react';
import { OverflowTooltip, useElapsed } from '../../kit';
import { activityStatusLabel } from './activity-status';
import { formatActivityElapsed } from './activity-texts';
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
    start: string;
    /** None while it works. */
    end?: string | null | undefined;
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

/** Counts on until there is an end. */
function Elapsed({ start, end }: Pick<BackgroundActivityRowProps['activity'], 'start' | 'end'>) {
  const milliseconds = useElapsed(Date.parse(start), end ? Date.parse(end) : null);
  const elapsed = milliseconds !== null && formatActivityElapsed(milliseconds);
  return elapsed && <small title={`Elapsed ${elapsed}`}>{elapsed}</small>;
}

/** One command or agent in the list. */
export function BackgroundActivityRow({
  activity,
  open,
  stop,
  children,
}: BackgroundActivityRowProps) {
  const { status, title, description, descriptionText, meta, avatar, start, end } = activity;
  const facts = useId();
  return (
    <li className="activity-row">
      {avatar}
      <div className="activity-row__text">
        <button
          type="button"
          className="activity-row__line activity-row__title"
          aria-label={`${title}, ${activityStatusLabel(status)}. Open details`}
          aria-describedby={facts}
          disabled={open.disabled}
          onClick={open.onOpen}
          onFocus={open.prefetch}
        >
          <OverflowTooltip label={title} className="activity-row__line">
            {title}
          </OverflowTooltip>
        </button>
        {/* The pointer's way alone: the keyboard has the button, which is read with these words. */}
        <span
          id={facts}
          aria-hidden="true"
          className="activity-row__facts"
          onClick={open.disabled ? undefined : open.onOpen}
        >
          {meta && <span className="activity-row__line activity-row__meta">{meta}</span>}
          {descriptionText && (
            <OverflowTooltip label={descriptionText} className="activity-row__line">
              {description}
            </OverflowTooltip>
          )}
        </span>
      </div>
      <span className="activity-row__state">
        <BackgroundActivityStatus status={status} title={title} stop={stop} />
        <Elapsed start={start} end={end} />
      </span>
      {children}
    </li>
  );
}
