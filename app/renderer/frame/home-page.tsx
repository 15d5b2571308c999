import type { ReactNode } from 'react';
import { ChatPage } from '../chat/chat-page';
import { ChatPlaceholder } from '../chat/chat-placeholder';
import { FindInChatBar } from '../conversation/find/find-in-chat-bar';
import { ErrorBanner } from '../kit';
import { PullRequestLinkProvider } from '../pull-requests/pull-request-links';
import { ChatPageLayout, type ChatPageLayoutProps } from '../rail/panel/chat-page-layout';
import type { ChatPageProps, FindBarProps } from '../regions';
import { LatePage } from './late-page';
import { OpenCheckout } from './open-checkout';

interface HomePageProps {
  header: ReactNode;
  /** Null until the user's projects say in which one a new chat begins. */
  chatProps: Omit<ChatPageProps, 'headerSlot' | 'chatOverlay'> | null;
  findBarProps: FindBarProps;
  panelProps: Omit<ChatPageLayoutProps, 'children'>;
  /** Given when the projects could not be read. */
  retryProjects: (() => void) | null;
}

export function HomePage({
  header,
  chatProps,
  findBarProps,
  panelProps,
  retryProjects,
}: HomePageProps) {
  return (
    <main className="sheet">
      {chatProps ? (
        <LatePage
          session={chatProps.chatSessionKey}
          beginsWithText={chatProps.conversationId === null}
          placeholder={chatProps.conversationId !== null && <ChatPlaceholder header={header} />}
        >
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
                  chatOverlay={<FindInChatBar {...findBarProps} />}
                />
              </ChatPageLayout>
            </PullRequestLinkProvider>
          </OpenCheckout>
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
