import { type ReactNode, type RefObject, use, useSyncExternalStore } from 'react';
import { ChatPage } from '../chat/chat-page';
import type { ChatPageProps } from '../chat/chat-page-props';
import { ChatPlaceholder } from '../chat/chat-placeholder';
import { OpenDrafts } from '../composer/settings/open-drafts';
import { FindInChatBar } from '../conversation/find/find-in-chat-bar';
import type { FindBarProps } from '../conversation/find/find-viewport';
import { useNewestTurns } from '../conversation/thread/use-newest-turns';
import { ErrorBanner } from '../kit';
import type { AwaitedText } from '../kit/awaited-field';
import { PullRequestLinkProvider } from '../pull-requests/pull-request-links';
import { ChatPageLayout, type ChatPageLayoutProps } from '../rail/panel/chat-page-layout';
import { PanelPlace } from '../rail/panel/panel-place';
import { useAccountDraft } from '../services/cloud/account-query-client';
import { composerDraftScopeKey } from '../services/navigation/chat-session-key';
import { LatePage } from './late-page';
import { OpenCheckout } from './open-checkout';

interface HomePageProps {
  header: ReactNode;
  /** Null until the user's projects say in which one a new chat begins. */
  chatProps: Omit<ChatPageProps, 'headerSlot' | 'chatOverlay'> | null;
  findBarProps: Omit<FindBarProps, 'viewport'>;
  panelProps: Omit<ChatPageLayoutProps, 'children'>;
  /** Each new value moves the focus to the chat's message field. */
  focusRequest: number;
  /** Text that the user typed for a chat before it was opened. The chat takes it. */
  typedBefore: RefObject<AwaitedText | null>;
  /** Given when the projects could not be read. */
  retryProjects: (() => void) | null;
}

function ChatFindBar({
  findViewportChannel: { subscribe, getSnapshot },
  ...bar
}: Omit<FindBarProps, 'viewport'> & Pick<ChatPageProps, 'findViewportChannel'>) {
  return <FindInChatBar {...bar} viewport={useSyncExternalStore(subscribe, getSnapshot)} />;
}

/** Is drawn once this has come: until then the page that was left, or a placeholder, stays in sight. */
function After({ read, children }: { read: Promise<unknown> | null; children: ReactNode }) {
  if (read) use(read);
  return children;
}

export function HomePage({
  header,
  chatProps,
  findBarProps,
  panelProps,
  focusRequest,
  typedBefore,
  retryProjects,
}: HomePageProps) {
  const drafts = useAccountDraft(OpenDrafts);
  const turns = useNewestTurns(chatProps?.chatSessionKey, chatProps?.conversationId);
  return (
    <main className="sheet">
      {chatProps ? (
        <LatePage
          session={chatProps.chatSessionKey}
          beginsWithText={chatProps.conversationId === null}
          focusRequest={focusRequest}
          typedBefore={typedBefore}
          keepText={(text) => {
            const { conversationId, activeProject, projectSurface } = chatProps;
            const projectId = activeProject?.id ?? projectSurface.projectId ?? null;
            drafts.add(composerDraftScopeKey(projectId, conversationId), text);
          }}
          placeholder={
            <PanelPlace rail={panelProps.tabs.rail}>
              <ChatPlaceholder header={header} isNew={chatProps.conversationId === null} />
            </PanelPlace>
          }
        >
          <After read={turns}>
            <OpenCheckout
              conversationId={chatProps.conversationId}
              projectSurface={chatProps.projectSurface}
              onConversationUpdated={chatProps.onConversationUpdated}
            >
              <PullRequestLinkProvider
                conversation={panelProps.inputs.conversation}
                project={chatProps.activeProject}
                onOpen={panelProps.tabs.showChanges}
              >
                <ChatPageLayout {...panelProps}>
                  <ChatPage
                    key={chatProps.chatSessionKey}
                    {...chatProps}
                    headerSlot={header}
                    chatOverlay={
                      <ChatFindBar
                        {...findBarProps}
                        findViewportChannel={chatProps.findViewportChannel}
                      />
                    }
                  />
                </ChatPageLayout>
              </PullRequestLinkProvider>
            </OpenCheckout>
          </After>
        </LatePage>
      ) : (
        header
      )}
      {retryProjects && (
        <ErrorBanner
          title="Chats are unavailable right now."
          action={{ label: 'Retry', onClick: retryProjects }}
        />
      )}
    </main>
  );
}
