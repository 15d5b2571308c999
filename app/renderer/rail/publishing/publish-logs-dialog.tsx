import { useRef } from 'react';
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../kit';
import { useFollowedEnd } from '../../kit/use-followed-end';
import { useLastShown } from '../../kit/use-last-shown';
import type { DeploymentRun } from '../../services/cloud/deployments/deployment-run';
import { deploymentStatusText, deploymentVersionLabel } from './run-texts';

const END_TOLERANCE = 20;

/** The reason of a failure stands at its end. */
function PublishLog({ text }: { text: string }) {
  const log = useRef<HTMLPreElement>(null);
  const watchEnd = useFollowedEnd(log, text, END_TOLERANCE);
  return (
    <pre
      ref={log}
      className="publish-log"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls
      tabIndex={0}
      onScroll={watchEnd}
    >
      {text}
    </pre>
  );
}

/** What a run has printed so far. */
export function PublishLogsDialog({
  run,
  onClose,
}: {
  /** Null while none is asked for. */
  run: DeploymentRun | null;
  onClose(): void;
}) {
  const shown = useLastShown(run);
  return (
    <Dialog open={run !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="publish-logs">
        <DialogHeader>
          <DialogTitle>Publish logs</DialogTitle>
          <DialogDescription>
            {shown
              ? `${deploymentVersionLabel(shown)} · ${deploymentStatusText(shown)}`
              : 'Publish output'}
          </DialogDescription>
        </DialogHeader>
        <PublishLog
          text={shown?.runnerOutput?.trimStart() ?? 'No publish output is available yet.'}
        />
      </DialogContent>
    </Dialog>
  );
}
