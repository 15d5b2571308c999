import { type ReactNode, useId } from 'react';
import { OverflowTooltip, useElapsedMilliseconds } from '../../kit';
import { activityStatusLabel } from './activity-status';
import { formatActivityElapsed } from './activity-texts';
import { BackgroundActivityStatus, type StopControl } from './background-activity-status';

interface BackgroundActivityRowProps {
  activity: {
    status: string;
    title: string;
    description: ReactNode;
    /** The full description, which the tooltip shows. */
    descriptionText: string;
    meta?: ReactNode;
    avatar: ReactNode;
    start: string;
    /** When the activity ended. Missing while it is running. */
    end?: string | null | undefined;
  };
  open: {
    disabled?: boolean;
    onOpen(): void;
    prefetch?(): void;
  };
  stop: StopControl | null;
  /** Shown below the row. */
  children?: ReactNode;
}

/** Shows the time since the start, or the total duration once the activity has ended. */
function Elapsed({ start, end }: Pick<BackgroundActivityRowProps['activity'], 'start' | 'end'>) {
  const milliseconds = useElapsedMilliseconds(Date.parse(start), end ? Date.parse(end) : null);
  const elapsed = milliseconds !== null && formatActivityElapsed(milliseconds);
  return elapsed && <small title={`Elapsed ${elapsed}`}>{elapsed}</small>;
}

/** A background task or subagent in the list. */
export function BackgroundActivityRow({
  activity,
  open,
  stop,
  children,
}: BackgroundActivityRowProps) {
  const { status, title, description, descriptionText, meta, avatar, start, end } = activity;
  const detailsId = useId();
  return (
    <li className="activity-row">
      {avatar}
      <div className="activity-row__text">
        <button
          type="button"
          className="activity-row__line activity-row__title"
          aria-label={`${title}, ${activityStatusLabel(status)}. Open details`}
          aria-describedby={detailsId}
          disabled={open.disabled}
          onClick={open.onOpen}
          onFocus={open.prefetch}
        >
          <OverflowTooltip label={title} className="activity-row__line">
            {title}
          </OverflowTooltip>
        </button>
        {/* Clickable only with the mouse: keyboard and screen reader users have the button, which this text
            describes. */}
        <span
          id={detailsId}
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
