/*
 * Shows the progress of the setup as a heading, a progress bar and changing messages. The phase
 * selects the messages, and the phase `error` replaces the bar with a button that restarts the
 * application. The percentage comes from `desktopSetupPercent`, which returns null while the
 * progress is unknown.
 */
import { useEffect, useState } from 'react';
import type { DesktopSetupPhase, DesktopSetupStatus } from '../../../shared/channels/desktop-setup';
import { Button, classNames, ProgressBar } from '../../kit';
import { restartApplication } from '../../services/platform/main-process';
import { desktopSetupPercent } from './desktop-setup-percent';
import './desktop-setup.css';

/**
 * Phases with a single message keep it; the others alternate between their messages.
 */
const setupPhaseMessages: Record<DesktopSetupPhase, string[]> = {
  checking: ['Checking the files your workspace needs', 'Looking for files already on this device'],
  downloading: ['Downloading files for your workspace', 'Saving the files your workspace needs'],
  installing: ['Preparing the downloaded files', 'Setting up your workspace'],
  retrying: ['Download interrupted. Trying again', 'Waiting a moment before retrying'],
  starting: ['Starting your workspace', 'Finishing setup'],
  ready: ['Your workspace is ready'],
  error: ['Setup couldn’t finish. Restart Vostrel to try again.'],
};
const MESSAGE_MS = 4000;

/** Shows the messages for a phase of the setup one after the other. */
function PhaseMessage({ phase }: { phase: DesktopSetupPhase }) {
  // Counts up without being reset, and the remainder selects the message: with two messages, 3
  // shows the second one. The parent uses the phase as the key, so each new phase starts again at
  // 0.
  const [index, setIndex] = useState(0);
  const messages = setupPhaseMessages[phase];
  useEffect(() => {
    if (messages.length < 2) return;
    const timer = setInterval(() => setIndex((shown) => shown + 1), MESSAGE_MS);
    // Stops the timer when the phase changes or the component is removed.
    return () => clearInterval(timer);
  }, [messages]);
  // The changing text isn't announced to screen readers, because it would interrupt them every
  // four seconds. The heading has the role `status` instead.
  return (
    <p aria-live="off" className="desktop-setup__message">
      {messages[index % messages.length]}
    </p>
  );
}

export function DesktopSetupProgress({
  status,
  compact = false,
}: {
  status: DesktopSetupStatus;
  compact?: boolean;
}) {
  const { phase } = status;
  const hasFailed = phase === 'error';
  const Heading = compact ? 'h2' : 'h1';
  return (
    <div className={classNames('desktop-setup', compact && 'desktop-setup--compact')}>
      <Heading className="desktop-setup__heading">
        <span role="status">
          {hasFailed ? 'Setup needs a restart' : 'Getting your workspace ready'}
        </span>
      </Heading>
      {!hasFailed && (
        <ProgressBar aria-label="Workspace setup progress" value={desktopSetupPercent(status)} />
      )}
      <PhaseMessage key={phase} phase={phase} />
      {hasFailed && (
        <Button size={compact ? 'sm' : undefined} onClick={() => void restartApplication()}>
          Restart Vostrel
        </Button>
      )}
    </div>
  );
}
