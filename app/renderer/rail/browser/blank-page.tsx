import { Button, EmptyState } from '../../kit';
import { useBrowser } from '../panel-tabs-context';
import { previewUrlOf } from './browser-workspace-controller';
import type { useAttempt } from './use-attempt';

const ASK_FOR_PREVIEW =
  'Start this project’s dev server as a preview, so that I can see the app beside our chat.';
const askForRepair = (reason: string) =>
  `The preview of this project does not start: ${reason} Find out why, fix it and start it again.`;

interface BlankPageProps {
  attempt: ReturnType<typeof useAttempt>['attempt'];
  onAskAgent(prompt: string): void;
}

/** Leads from a tab without a page to the project's app. */
export function BlankPage({ attempt, onAskAgent }: BlankPageProps) {
  const { view, openSite, startPreview } = useBrowser();
  const { previewConfig, previewRuntime, hasMovedPreview } = view.workspace ?? {};
  const url = previewUrlOf(view);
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
          <Button size="sm" onClick={() => void attempt(openSite(url))}>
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
        description="The project’s app opens here as soon as it answers."
      />
    );
  }
  if (!previewConfig) {
    return (
      <EmptyState
        {...blank}
        description="Type a URL in the address bar, or let the agent find out how this project’s app is started."
        actions={askAgent('Ask agent for a preview', ASK_FOR_PREVIEW)}
      />
    );
  }
  const failure = previewRuntime?.phase === 'failed' ? previewRuntime.lastError : null;
  const moved = hasMovedPreview
    ? 'This chat goes on in a new folder, where the project’s app has not run yet. Its packages are installed first.'
    : 'The project’s app is not running. You can also type a URL in the address bar.';
  return (
    <EmptyState
      {...blank}
      title={failure ? 'The preview did not start' : blank.title}
      description={failure ?? moved}
      actions={
        <>
          <Button size="sm" onClick={() => void attempt(startPreview())}>
            {failure ? 'Try again' : 'Start preview'}
          </Button>
          {failure && askAgent('Ask agent', askForRepair(failure))}
        </>
      }
    />
  );
}
