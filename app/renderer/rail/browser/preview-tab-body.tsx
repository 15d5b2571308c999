/*
 * Connects the selected side panel tab with the chat's browser workspace. The tab id from the rail
 * leads to a page and, for a published app, to its version; effects then tell the browser what to
 * show while the panel is active. Rendering goes from the most basic obstacle to the least: no
 * browser available, a folder conflict, a failed opening, and finally the panel itself.
 */
import { useEffect, useSyncExternalStore } from 'react';
import { Button, EmptyState } from '../../kit';
import { useFreezeValueWhilePageCloses } from '../../kit/left-page';
import type { RightRailBodyProps } from '../../screen-interfaces';
import { useSidePanelBrowser } from '../panel-tabs-context';
import { BrowserWorkspacePanel } from './browser-workspace-panel';
import { usePublishedDeploymentId } from './use-published-version';

/**
 * Explains that the chat's browser tabs belong to another folder, and offers a new browser for the folder in which the
 * chat works.
 */
function BindingConflict() {
  // The button appears only if the conflict allows rebinding; otherwise the user just gets the
  // explanation.
  const { browser, view } = useSidePanelBrowser();
  const { bindingConflict } = view;
  if (!bindingConflict) return null;
  const { boundProjectPath, requestedProjectPath, canRebind } = bindingConflict;
  return (
    <EmptyState
      kind="browser"
      title="This chat has moved to another folder"
      description={`The chat’s browser tabs belong to ${boundProjectPath}, so they can’t show the app in ${requestedProjectPath}.`}
      actions={
        canRebind && (
          <Button size="sm" onClick={() => void browser.rebindToCurrentProject()}>
            Open new browser tabs
          </Button>
        )
      }
    />
  );
}

/** The content of a browser tab in the side panel. */
export function PreviewTabBody({
  isPanelActive,
  remoteConversationId,
  conversation,
  onAskAgent,
  pageMarking,
}: RightRailBodyProps) {
  const { rail, browser, view, showVersion } = useSidePanelBrowser();
  const { canUseBrowser, workspace, bindingConflict, resolveError } = view;
  const workspaceId = workspace?.workspaceId;
  // The snapshot is a plain id, so other changes to the rail don't render this component again. It
  // is undefined if the active tab has no browser tab.
  const chosenTabId = useSyncExternalStore(rail.subscribe, () => {
    const { tabInstances, activeInstanceId } = rail.getView().rail;
    return tabInstances.find((instance) => instance.instanceId === activeInstanceId)?.browserTabId;
  });
  const browserTabId = useFreezeValueWhilePageCloses(chosenTabId);
  const version = usePublishedDeploymentId(
    workspace?.tabs.find(({ tabId }) => tabId === browserTabId),
  );
  const marking = useSyncExternalStore(pageMarking.subscribe, pageMarking.getSnapshot);
  // Effects run in the order they are written: the browser is shown first, then the tab is
  // activated, then the version is requested. None of them acts while the panel is inactive.
  useEffect(() => {
    if (workspaceId && isPanelActive) void browser.show();
  }, [browser, workspaceId, isPanelActive]);
  // Runs again when the workspace changes, because the same tab id must then be activated in the
  // new one.
  useEffect(() => {
    if (workspaceId && browserTabId && isPanelActive) void browser.activateTab(browserTabId);
  }, [browser, workspaceId, browserTabId, isPanelActive]);
  useEffect(() => {
    if (browserTabId && version && isPanelActive) showVersion(browserTabId, version);
  }, [showVersion, browserTabId, version, isPanelActive]);

  if (!canUseBrowser) {
    return (
      <EmptyState
        kind="browser"
        title="Preview unavailable"
        description="Open a project to preview it here."
      />
    );
  }
  if (bindingConflict) return <BindingConflict />;
  // Trying again resolves the workspace for the conversation anew.
  if (resolveError) {
    return (
      <EmptyState
        kind="generic-error"
        title="The browser could not be opened"
        description={resolveError}
        actions={
          <Button size="sm" onClick={() => void browser.resolveForCurrentConversation()}>
            Try again
          </Button>
        }
      />
    );
  }
  // Renders nothing while there is neither a workspace nor an error. A remote conversation counts
  // as elsewhere unless its host runtime is in the cloud, so it also does while the conversation
  // or its runtime is still unknown.
  return (
    workspace && (
      <BrowserWorkspacePanel
        chosenTabId={browserTabId}
        isOpen={isPanelActive}
        isElsewhere={
          remoteConversationId !== null && conversation?.host_runtime?.location !== 'cloud'
        }
        onAskAgent={onAskAgent}
        pageMarking={marking}
      />
    )
  );
}
