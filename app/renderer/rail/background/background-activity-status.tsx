/*
 * Shows a status as an icon and a label, followed by a stop button if the caller supplies a
 * control. The caller decides whether the work can be stopped and keeps track of a pending stop.
 */
import { Check, CircleAlert, Clock, X } from 'lucide-react';
import { BusyRing } from '../../identity/busy-ring';
import { Button, Icon, type IconGlyph, ShortcutTooltip } from '../../kit';
import { activityStatusLabel } from './activity-status';

export interface StopControl {
  /**
   * While true, the button stays visible but can't be pressed again.
   */
  pending: boolean;
  action(): void;
}

/**
 * A status that is missing here, such as "killed" or "canceled", gets the X icon. "running" isn't
 * looked up, because it shows a ring instead.
 */
const GLYPHS: Readonly<Record<string, IconGlyph>> = {
  queued: Clock,
  completed: Check,
  failed: CircleAlert,
};

interface BackgroundActivityStatusProps {
  status: string;
  title: string;
  stop: StopControl | null;
}

/** Shows the status of a background task or subagent, with a button to stop it. */
export function BackgroundActivityStatus({ status, title, stop }: BackgroundActivityStatusProps) {
  // The tooltip shrinks to "Stopping" during a stop, whereas the button's `aria-label` keeps the
  // title, so that screen reader users still hear which activity is meant.
  const hint = stop?.pending ? 'Stopping' : `Stop ${title}`;
  return (
    <span className="activity-status" data-status={status}>
      {status === 'running' ? <BusyRing /> : <Icon icon={GLYPHS[status] ?? X} size={14} />}
      {activityStatusLabel(status)}
      {stop && (
        <ShortcutTooltip label={hint}>
          <Button
            variant="ghost"
            size="icon-xs"
            aria-label={stop.pending ? `Stopping ${title}` : hint}
            className="icon-button"
            disabled={stop.pending}
            onClick={stop.action}
          >
            <span className="activity-status__stop" />
          </Button>
        </ShortcutTooltip>
      )}
    </span>
  );
}
