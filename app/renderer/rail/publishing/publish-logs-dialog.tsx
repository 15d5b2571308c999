import { useRef } from 'react';
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../kit';
import { useLastNonNullValue } from '../../kit/use-last-value';
import { useKeepScrolledToEnd } from '../../kit/use-scroll-with-new-text';
import type { DeploymentRun } from '../../services/cloud/deployments/deployment-run';
import { deploymentStatusText, deploymentVersionLabel } from './run-texts';

const END_TOLERANCE = 20;

/** The output of a deployment. It scrolls to the end, where the reason for a failure is. */
function PublishLog({ text }: { text: string }) {
  const log = useRef<HTMLPreElement>(null);
  const watchEnd = useKeepScrolledToEnd(log, text, END_TOLERANCE);
  return (
    <pre
      ref={log}
      className="publish-log"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: allows scrolling with the keyboard
      tabIndex={0}
      onScroll={watchEnd}
    >
      {text}
    </pre>
  );
}

/** A dialog that shows the output of a deployment. */
export function PublishLogsDialog({
  run,
  onClose,
}: {
  /** Null while the dialog is closed. */
  run: DeploymentRun | null;
  onClose(): void;
}) {
  const shownRun = useLastNonNullValue(run);
  return (
    <Dialog open={run !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="publish-logs">
        <DialogHeader>
          <DialogTitle>Publish logs</DialogTitle>
          <DialogDescription>
            {shownRun
              ? `${deploymentVersionLabel(shownRun)} · ${deploymentStatusText(shownRun)}`
              : 'Publish output'}
          </DialogDescription>
        </DialogHeader>
        <PublishLog
          text={shownRun?.runnerOutput?.trimStart() ?? 'No publish output is available yet.'}
        />
      </DialogContent>
    </Dialog>
  );
}
