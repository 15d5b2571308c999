/*
 * Lays out the page of one activity: a header with the back button, title and status, and the
 * caller's content below it. It holds no state, so going back and stopping are both left to the
 * caller's functions.
 */
import { ArrowLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button, Icon, OverflowTooltip, ShortcutTooltip } from '../../kit';
import { BackgroundActivityStatus, type StopControl } from './background-activity-status';

interface BackgroundActivityPageProps {
  title: string;
  status: string;
  /**
   * Null leaves out the stop button, because `BackgroundActivityStatus` draws it only if it
   * receives a control.
   */
  stop: StopControl | null;
  onBack(): void;
  children: ReactNode;
}

const BACK = 'Back to background agents';

/** The page of a single background task or subagent, with its output or conversation. */
export function BackgroundActivityPage({
  title,
  status,
  stop,
  onBack,
  children,
}: BackgroundActivityPageProps) {
  // A `section` with a label is exposed to assistive technology as a region, so the page can be
  // found by its title.
  return (
    <section className="activity-page" aria-label={title}>
      <header>
        <ShortcutTooltip label={BACK}>
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label={BACK}
            className="icon-button"
            onClick={onBack}
          >
            <Icon icon={ArrowLeft} />
          </Button>
        </ShortcutTooltip>
        <h2>
          <OverflowTooltip label={title}>{title}</OverflowTooltip>
        </h2>
        <BackgroundActivityStatus status={status} title={title} stop={stop} />
      </header>
      {children}
    </section>
  );
}
