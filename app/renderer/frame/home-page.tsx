/*
 * Shows the chat page, or only the bar above it while `chatProps` is null. The page sits inside a
 * transition, which gets a placeholder and a way to keep text typed during loading, and
 * `RenderAfter` holds the content back until the preloaded turns are there. The session key is
 * also the key of `ChatPage`, so a different session mounts a new page with fresh state. The error
 * banner is independent of all this and can appear below either form.
 */
import { type ReactNode, type RefObject, use, useSyncExternalStore } from 'react';
import { ChatPage } from '../chat/chat-page';
import type { ChatPageProps } from '../chat/chat-page-props';
import { ChatPlaceholder } from '../chat/chat-placeholder';
import { DraftStore } from '../composer/settings/draft-store';
import { FindInChatBar } from '../conversation/find/find-in-chat-bar';
import type { FindBarProps } from '../conversation/find/find-viewport';
import { usePreloadTurns } from '../conversation/thread/use-preloaded-turns';
import { ErrorBanner } from '../kit';
import type { TypeAheadText } from '../kit/early-input';
import { PullRequestLinkProvider } from '../pull-requests/pull-request-links';
import { ChatPageLayout, type ChatPageLayoutProps } from '../rail/panel/chat-page-layout';
import { ReserveSidePanelSpace } from '../rail/panel/panel-placeholder';
import { usePromptDrafts } from '../services/cloud/account-query-client';
import { composerDraftScopeKey } from '../services/navigation/chat-session-key';
import { ActiveCheckoutProvider } from './active-checkout-provider';
import { ChatPageTransition } from './page-switcher';

/**
 * The properties omitted from the types below are those that this file fills in itself, such as
 * the header, the find bar and its viewport.
 */
interface HomePageProps {
  header: ReactNode;
  /** Null until the user's projects are loaded, because the page needs to know in which project to create new chats. */
  chatProps: Omit<ChatPageProps, 'headerSlot' | 'chatOverlay'> | null;
  findBarProps: Omit<FindBarProps, 'viewport'>;
  panelProps: Omit<ChatPageLayoutProps, 'children'>;
  /** Each new value moves the focus to the chat's message field. */
  focusRequest: number;
  /** Text that the user typed before the chat was opened. The chat's page inserts it into its message field. */
  typeAheadText: RefObject<TypeAheadText | null>;
  /** Loads the projects again. Null unless loading them has failed. */
  retryProjects: (() => void) | null;
}

/**
 * Subscribes here and not in `HomePage`, so that a new viewport renders only the find bar again.
 * Both functions are detached from the channel object, so they must work without `this`.
 */
function ChatFindBar({
  findViewportChannel: { subscribe, getSnapshot },
  ...bar
}: Omit<FindBarProps, 'viewport'> & Pick<ChatPageProps, 'findViewportChannel'>) {
  return <FindInChatBar {...bar} viewport={useSyncExternalStore(subscribe, getSnapshot)} />;
}

/** Renders its children once the promise has resolved. Until then, the previous page or a placeholder stays visible. */
function RenderAfter({
  read: promise,
  children,
}: {
  /**
   * Null means that there is nothing to wait for, and the children render at once.
   */
  read: Promise<unknown> | null;
  children: ReactNode;
}) {
  // Unlike other hooks, `use` may be called in a condition. It suspends while the promise is
  // pending and throws if the promise is rejected. The promise must stay the same between renders,
  // or the component would suspend again.
  if (promise) use(promise);
  return children;
}

export function HomePage({
  header,
  chatProps,
  findBarProps,
  panelProps,
  focusRequest,
  typeAheadText,
  retryProjects,
}: HomePageProps) {
  const drafts = usePromptDrafts(DraftStore);
  // Runs before `chatProps` is checked, because hooks must be called in every render; without a
  // chat it receives undefined twice.
  const turns = usePreloadTurns(chatProps?.chatSessionKey, chatProps?.conversationId);
  return (
    <main className="sheet">
      {chatProps ? (
        <ChatPageTransition
          chatSessionKey={chatProps.chatSessionKey}
          focusesTextFieldOnOpen={chatProps.conversationId === null}
          focusRequestNumber={focusRequest}
          typeAheadText={typeAheadText}
          storeTextTypedWhileLoading={(text) => {
            const { conversationId, activeProject, projectSurface } = chatProps;
            // Prefers the active project, then the project of the surface, then null. With no
            // active project and a surface for 'p', the draft is stored under a key made from 'p'
            // and the chat's id, which is null for a new chat.
            const projectId = activeProject?.id ?? projectSurface.projectId ?? null;
            drafts.add(composerDraftScopeKey(projectId, conversationId), text);
          }}
          placeholder={
            <ReserveSidePanelSpace panelStore={panelProps.tabs.rail}>
              <ChatPlaceholder header={header} isNew={chatProps.conversationId === null} />
            </ReserveSidePanelSpace>
          }
        >
          <RenderAfter read={turns}>
            <ActiveCheckoutProvider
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
            </ActiveCheckoutProvider>
          </RenderAfter>
        </ChatPageTransition>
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
