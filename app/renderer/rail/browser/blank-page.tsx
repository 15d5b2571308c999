import { findErrorInProgramOutput } from '../../../../base/common/error-reason';
import {
  PREVIEW_CHAT_CONFLICT,
  PREVIEW_DETACHED,
  PREVIEW_ENDED_EARLY,
  PREVIEW_INSTALL_FAILED,
  PREVIEW_PORT_CONFLICT,
  PREVIEW_TIMEOUT,
  type PreviewRuntimeRecord,
} from '../../../features/browser-workspace/contract/previews';
import { Button, EmptyState } from '../../kit';
import { convertTerminalOutputToPlainText } from '../background/log-rows';
import { useSidePanelBrowser } from '../panel-tabs-context';
import { getPreviewUrl } from './browser-workspace-controller';
import type { useBrowserTabActionStatus } from './use-tab-request';

/** The first word of this prompt must not be a command of the rehearsal model, which only simulates an AI. */
const ASK_FOR_PREVIEW =
  'I want to see this project’s app beside our chat. Start its dev server as a preview.';
const askForRepair = (reason: string) =>
  `This project’s preview does not start: ${reason} Check its log, fix the problem, and start it again.`;

interface Failure {
  reason: string;
  /**
   * The error that the app printed. It isn't included in the prompt for the agent: the prompt is sent in the user's
   * name, and the error's text could come from anyone.
   */
  printed?: string;
}

/** Explains why the preview has failed. Returns null if no error is known. */
function describePreviewFailure({ lastError, logsTail }: PreviewRuntimeRecord): Failure | null {
  if (!lastError) return null;
  if (lastError === PREVIEW_PORT_CONFLICT) {
    return { reason: 'Another program is already using the port of the project’s app.' };
  }
  if (lastError === PREVIEW_CHAT_CONFLICT) {
    return {
      reason:
        'Another chat’s preview is using the same port. To run both previews, make the app read its port from the PORT variable.',
    };
  }
  if (lastError === PREVIEW_DETACHED) {
    return { reason: 'The project’s app was started outside Vostrel and is no longer running.' };
  }

  const output = logsTail.filter((line) => line !== PREVIEW_INSTALL_FAILED);
  const log = convertTerminalOutputToPlainText(output.join('\n'));
  const lastLine = log.split('\n').at(-1) ?? '';
  if (lastError === PREVIEW_TIMEOUT) {
    return {
      reason: 'The project’s app did not answer in time.',
      printed: lastLine.endsWith('did not answer in time.') ? '' : lastLine,
    };
  }
  if (lastError.startsWith(PREVIEW_ENDED_EARLY)) {
    const printed = findErrorInProgramOutput(log) ?? lastLine;
    const isInstallFailure = output.length < logsTail.length;
    const reason = isInstallFailure
      ? PREVIEW_INSTALL_FAILED
      : 'The project’s app stopped while it was starting.';
    return { reason, printed };
  }
  return { reason: lastError };
}

interface PreviewStartPageProps {
  /** Whether the tab's address belongs to the project's app. */
  isProjectAppUrl: boolean;
  /** Whether the chat's preview is unavailable here, for example because the chat runs on another computer. */
  isPreviewUnavailableForChat: boolean;
  trackRequest: ReturnType<typeof useBrowserTabActionStatus>['trackRequest'];
  onAskAgent(prompt: string): void;
}

/**
 * Offers to start or open the project's app. Shown in an empty tab, and in place of the app's own pages while it isn't
 * running.
 */
export function PreviewStartPage({
  isProjectAppUrl,
  isPreviewUnavailableForChat,
  trackRequest,
  onAskAgent,
}: PreviewStartPageProps) {
  const { view, openSite, startPreview } = useSidePanelBrowser();
  const { previewConfig, previewRuntime, hasMovedPreview } = view.workspace ?? {};
  const url = getPreviewUrl(view);
  const blank = { kind: 'browser', title: 'New tab' } as const;
  const askAgent = (label: string, prompt: string) => (
    <Button size="sm" variant="outline" onClick={() => onAskAgent(prompt)}>
      {label}
    </Button>
  );
  if (url) {
    return (
      <EmptyState
        {...blank}
        description="The project’s app is running. You can also type another URL in the address bar."
        actions={
          <Button size="sm" onClick={() => void trackRequest(openSite(url))}>
            Open preview
          </Button>
        }
      />
    );
  }
  if (previewRuntime?.phase === 'starting') {
    return (
      <EmptyState
        {...blank}
        title="The preview is starting"
        description={
          previewRuntime.isBuildingPage
            ? 'The project’s app is still building its page. This can take a few minutes.'
            : 'The project’s app will open here when it is ready.'
        }
      />
    );
  }
  if (isPreviewUnavailableForChat) {
    return (
      <EmptyState
        {...blank}
        description="This chat runs on another computer. To see its preview, open the chat on that computer."
      />
    );
  }
  if (!previewConfig) {
    return (
      <EmptyState
        {...blank}
        description="To see the project’s app here, ask the agent to start it. You can also type a URL in the address bar."
        actions={askAgent('Ask agent for a preview', ASK_FOR_PREVIEW)}
      />
    );
  }
  const failure =
    previewRuntime?.phase === 'failed' ? describePreviewFailure(previewRuntime) : null;
  const why = failure && `${failure.reason} ${failure.printed ?? ''}`.trim();
  const idle = isProjectAppUrl
    ? 'Start the preview to see this page.'
    : 'To see the project’s app here, start the preview. You can also type a URL in the address bar.';
  const moved =
    'This chat now works in a new folder. Vostrel will install the app’s packages there before it starts the preview.';
  return (
    <EmptyState
      {...blank}
      title={failure || isProjectAppUrl ? 'The preview is not running' : blank.title}
      description={why ?? (hasMovedPreview ? moved : idle)}
      actions={
        <>
          <Button size="sm" onClick={() => void trackRequest(startPreview())}>
            {failure ? 'Try again' : 'Start preview'}
          </Button>
          {failure && askAgent('Ask agent', askForRepair(failure.reason))}
        </>
      }
    />
  );
}
