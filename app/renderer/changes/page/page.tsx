/*
 * Mounts the changes panels on a page of their own, fed by simulated services. The checkout
 * reaches them as the platform in PlatformProvider, and cloud requests are answered by a replaced
 * window.fetch. The module code sets both up before the first render, so requests sent from
 * effects already meet the simulated cloud. The address hash is read only while the modules load,
 * so another hash takes effect after a reload.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { type ReactNode, StrictMode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { Button, ThemeRoot, useTheme } from '../../kit';
import { PlatformProvider } from '../../services/platform/platform-provider';
import '../../styles/index.css';
import { GitContextRefreshProvider } from '../git-context/git-context-provider';
import { ChangesPanel } from '../panel/changes-panel';
import { CodeDiffPanel } from '../working-tree/code-diff-panel';
import { createSampleCheckout } from './sample-checkout';
import { conversationWithRequest, simulateCloudService } from './sample-pull-request';
import './page.css';

/**
 * The sample page, which shows the changes of a simulated checkout. The hash "#long" or "#many" selects other files,
 * and "#request" shows a pull request.
 */

const { platform, write } = createSampleCheckout();
// Lets you edit the sample from the browser console while the page is open. For example,
// write('src/sync/index.ts', ['// new']) appends a line and notifies the watchers.
Object.assign(window, { write });

/**
 * Shared by both panels and the git context provider, so that they all refer to the same project.
 */
const place = { projectPath: '/notes', remoteConversationId: null };
const queries = new QueryClient();
const conversation = location.hash === '#request' ? conversationWithRequest : null;
simulateCloudService();
/**
 * One function for all unused callbacks, so its identity stays the same across renders.
 */
const nothing = () => {};

/** Shows the sample checkout, either in the changes panel or as the diff of its working tree. */
function Page() {
  const { resolvedTheme, setThemeMode } = useTheme();
  const otherTheme = resolvedTheme === 'dark' ? 'light' : 'dark';
  // Starts with the working tree, except with a pull request, which only ChangesPanel receives
  // through its conversation.
  const [isWorkingTree, setIsWorkingTree] = useState(conversation === null);
  const [actions, setActions] = useState<ReactNode>(null);
  return (
    <main className="changes-page">
      <header>
        <h1>Changes</h1>
        <Button variant="outline" size="sm" onClick={() => setIsWorkingTree(!isWorkingTree)}>
          {isWorkingTree ? 'Show changes' : 'Show uncommitted changes'}
        </Button>
        <Button variant="outline" size="sm" onClick={() => setThemeMode(otherTheme)}>
          Switch to {otherTheme}
        </Button>
        {actions}
      </header>
      <div className="changes-page__panel">
        {isWorkingTree ? (
          <CodeDiffPanel {...place} />
        ) : (
          <ChangesPanel
            {...{ ...place, conversation }}
            conversationId="chat"
            isPanelActive
            viewer={{ name: 'Host' }}
            onHeaderActionsChange={setActions}
            latestUserText={() => null}
            onPrefillPrompt={nothing}
            onAskAgent={nothing}
            isAgentBusy={() => false}
            onAddSelectedTextPill={nothing}
          />
        )}
      </div>
    </main>
  );
}

const root = document.getElementById('root');
if (root) {
  // In development, StrictMode runs effects, cleans them up and runs them again, so watchers of
  // the sample checkout are also removed and added once more.
  createRoot(root).render(
    <StrictMode>
      <ThemeRoot>
        <QueryClientProvider client={queries}>
          <PlatformProvider service={platform}>
            <GitContextRefreshProvider
              {...{ ...place, conversation }}
              onConversationUpdated={nothing}
            >
              <Page />
            </GitContextRefreshProvider>
          </PlatformProvider>
        </QueryClientProvider>
      </ThemeRoot>
    </StrictMode>,
  );
}
