/*
 * Draws a conversation and lets the signed-in user write in it. The thread hook supplies messages,
 * queue and errors, and the UI state hook holds local errors and prompts in preparation. The
 * controller hook takes the thread, a setter for that state and the submission inputs, and returns
 * the actions that buttons and keys call. Messages and preparing prompts are merged into rows, cut
 * into groups and drawn by memoized components, so rows and callbacks must keep their identity
 * while nothing changes. Unsent text lives in a store outside the components, under a key that
 * starts with the account.
 */
import { ArrowUp, CornerDownRight, X } from 'lucide-react';
import {
  type KeyboardEvent,
  memo,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { withDeadline } from '../../../base/common/deadline';
import { useUserPreferences } from '../account/preferences/user-preferences';
import { PersonAvatar } from '../identity/person-avatar';
import { Button, classNames, ErrorBanner, Icon, Skeleton, WorkingIndicator } from '../kit';
import { useLatest } from '../kit/use-latest';
import type { ChatPageProps } from '../regions';
import { usableModelSelection } from '../services/cloud/credentials/model-selection';
import { composerDraftScopeKey } from '../services/navigation/composer-drafts';
import { refreshProjectCheckout } from '../services/placement/refresh-project-checkout';
import { useAuth } from '../services/session/auth-provider';
import { useSessionId } from '../services/session/use-session-id';
import type { ChatController } from './chat-controller';
import { restoreDraft, setDraft, useDraft } from './chat-drafts';
import { PermissionPromptCard } from './permissions/permission-prompt-card';
import { applyAnswerPreview } from './rows/apply-answer-preview';
import type { TimelineBlock } from './rows/timeline-block';
import type {
  AssistantTranscriptRow,
  TranscriptRow,
  UserTranscriptRow,
} from './rows/transcript-row';
import { TurnPreparationCancelledError } from './sending/submission-error';
import type { SubmissionInputs } from './sending/submission-inputs';
import type { QueuedMessageView, ResolvedAuthor } from './thread/chat-thread';
import { useChatThread } from './thread/use-chat-thread';
import { useArrival } from './use-arrival';
import { useChatController } from './use-chat-controller';
import { useChatUiState } from './use-chat-ui-state';
import { useLatestUserTurn } from './use-latest-user-turn';
import './chat-page.css';

/**
 * The longest time that a prompt waits for the models and preferences. After these 20 seconds,
 * sending fails with the message below.
 */
const MODELS_PATIENCE_MS = 20_000;
const NO_MODELS = 'Your models could not be loaded. Check your connection and try again.';

type Viewer = NonNullable<ReturnType<typeof useAuth>['user']>;

/** What a turn did on its way, one line for each step. */
function stepsOf(blocks: readonly TimelineBlock[] | null): string[] {
  // Missing texts become empty strings here, and `Answer` filters out blank steps before it draws
  // the list.
  return (blocks ?? []).flatMap(({ kind, scope, groups, data }) => {
    if (kind === 'assistant_trace') {
      // Each group gives its narration first, then one line per tool call. A description wins over
      // the assembled text: without one, the verb `Read` and the target `a.ts` give `Read a.ts`,
      // and a missing verb is replaced by the tool name.
      return (groups ?? []).flatMap(({ narration, tool_calls }) => [
        narration ?? '',
        ...(tool_calls ?? []).map(
          ({ action_description, display_verb, display_target, tool_name }) =>
            action_description ||
            [display_verb || tool_name, display_target].filter(Boolean).join(' '),
        ),
      ]);
    }
    return scope === 'final' ? [] : [data?.content ?? ''];
  });
}

/** Paragraph by paragraph: while an answer grows, only its last one is laid out anew. */
function Paragraphs({ text }: { text: string }) {
  // Two or more line breaks separate paragraphs, while a single one stays inside its paragraph.
  // Blank parts are dropped before the index is assigned, so they don't use up a key.
  return text
    .split(/\n{2,}/)
    .filter((paragraph) => paragraph.trim())
    .map((paragraph, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: paragraphs are only ever added
      <p key={index} className="chat-page__text">
        {paragraph}
      </p>
    ));
}

/**
 * Takes label and seed separately instead of an author object, so that a newly built author with
 * the same values doesn't cause another render.
 */
const Prompt = memo(function Prompt({
  row,
  label,
  seed,
}: {
  row: UserTranscriptRow;
} & Pick<ResolvedAuthor, 'label' | 'seed'>) {
  return (
    <article className="chat-message-row chat-message-row--user" aria-label={label}>
      <PersonAvatar name={label} seed={seed} size="sm" />
      <p className="chat-user-message">{row.content}</p>
    </article>
  );
});

/**
 * Skips rendering while `row` and `onRetry` are the same by identity. A changed answer therefore
 * has to arrive as a new row object, since a row modified in place would not be redrawn.
 */
const Answer = memo(function Answer({
  row,
  onRetry,
}: {
  row: AssistantTranscriptRow;
  onRetry(row: AssistantTranscriptRow): void;
}) {
  const steps = stepsOf(row.timelineBlocks).filter((step) => step.trim());
  const isFailed = row.status === 'failed';
  return (
    <article className="chat-message-row chat-message-row--ai" aria-label="Answer">
      {steps.length > 0 && (
        <ul className="chat-page__steps">
          {steps.map((step, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: steps are only ever added
            <li key={index}>{step}</li>
          ))}
        </ul>
      )}
      <Paragraphs text={row.answerText?.text ?? ''} />
      <Paragraphs text={row.content} />
      {row.assistantError && <p className="chat-page__failure">{row.assistantError.message}</p>}
      {row.status === 'canceled' && <p className="chat-page__note">Stopped</p>}
      {isFailed && (
        <Button variant="outline" size="sm" onClick={() => onRetry(row)}>
          Retry
        </Button>
      )}
      {row.isStreaming && <WorkingIndicator startedAt={row.startedAt} />}
    </article>
  );
});

/**
 * A change to one row makes its whole group compare and render again, while the memoized rows
 * inside it that stayed the same are skipped.
 */
const GROUP_ROWS = 40;

interface RowGroupProps {
  rows: TranscriptRow[];
  /**
   * Part of the comparison below: a new function redraws the group, because authors are resolved
   * while the group renders.
   */
  resolveAuthor(authorId: string): ResolvedAuthor;
  onRetry(row: AssistantTranscriptRow): void;
}

/** Some rows of a long transcript; the browser leaves out those that nobody sees. */
const RowGroup = memo(
  function RowGroup({ rows, resolveAuthor, onRetry }: RowGroupProps) {
    // The `rows` array is built anew whenever the groups are computed, so the comparison at the
    // end looks at the rows in it one by one. Comparing the arrays by identity would redraw all
    // groups each time.
    return (
      <div className="chat-page__group">
        {rows.map((row) => {
          // A notice draws nothing here but still counts toward the size of its group.
          if (row.type === 'notice') return null;
          if (row.type === 'ai') return <Answer key={row.rowId} row={row} onRetry={onRetry} />;
          const { label, seed } = resolveAuthor(row.authorId);
          return <Prompt key={row.rowId} row={row} label={label} seed={seed} />;
        })}
      </div>
    );
  },
  (before, next) =>
    before.rows.length === next.rows.length &&
    before.resolveAuthor === next.resolveAuthor &&
    before.onRetry === next.onRetry &&
    before.rows.every((row, index) => row === next.rows[index]),
);

/** Counted from the first row that the page had, so that rows stay in their group at both ends. */
function useRowGroups(rows: TranscriptRow[]): Map<number, TranscriptRow[]> {
  // The ID of the row that the groups are counted from. It stays the same when older messages are
  // added in front of it.
  const [firstId, setFirstId] = useState<string | null>(null);
  const first = rows.findIndex(({ rowId }) => rowId === firstId);
  // Sets state during rendering, which makes React render again at once with the new anchor. This
  // happens on the first rows and when the anchor row has disappeared. The last condition prevents
  // an endless loop, and empty rows leave the anchor as it is.
  if (first < 0 && rows[0] && rows[0].rowId !== firstId) setFirstId(rows[0].rowId);
  const groups = new Map<number, TranscriptRow[]>();
  for (const [index, row] of rows.entries()) {
    // Rows before the anchor get negative places. If 10 older rows are loaded, the anchor is at
    // index 10: index 0 gives floor(-10 / 40) = -1, indexes 10 to 49 give 0, and index 50 gives 1.
    // The groups that existed before thus keep their rows and their React keys.
    const place = Math.floor((index - Math.max(0, first)) / GROUP_ROWS);
    const group = groups.get(place);
    if (group) group.push(row);
    else groups.set(place, [row]);
  }
  // A `Map` keeps the order of insertion, and places rise with the index, so iterating over it
  // gives the order of the transcript.
  return groups;
}

/**
 * A message can be steered or removed while its status is `queued`. Steering also needs a running
 * turn that is ready for it, but removing doesn't.
 */
function Queue({
  messages,
  chat,
}: {
  messages: QueuedMessageView[];
  chat: Pick<
    ChatController,
    'handleQueuedSteer' | 'handleQueuedDelete' | 'isActiveTurnReadyToSteer'
  >;
}) {
  if (messages.length === 0) return null;
  return (
    <ul className="chat-page__queue" aria-label="Queued messages">
      {messages.map((queued) => (
        <li key={queued.inputId}>
          <span className="chat-page__queued">
            {queued.content} <small>{queued.queueLabel}</small>
          </span>
          <Button
            variant="ghost"
            size="xs"
            disabled={queued.status !== 'queued' || !chat.isActiveTurnReadyToSteer}
            onClick={() => chat.handleQueuedSteer(queued)}
          >
            <Icon icon={CornerDownRight} />
            {queued.status === 'steering' ? 'Steering' : 'Steer'}
          </Button>
          <Button
            variant="ghost"
            size="icon-xs"
            aria-label="Remove queued message"
            disabled={queued.status !== 'queued'}
            onClick={() => void chat.handleQueuedDelete(queued)}
          >
            <Icon icon={X} />
          </Button>
        </li>
      ))}
    </ul>
  );
}

/**
 * The text belongs to the parent, and this component never clears it. Sending passes the current
 * draft to the controller, and a rejection is reported through `onRefused`.
 */
function PromptField({
  draft,
  onChange,
  onRefused,
  isRunning,
  chat,
}: {
  draft: string;
  onChange(text: string): void;
  onRefused(reason: string): void;
  isRunning: boolean;
  chat: Pick<
    ChatController,
    'handleSubmit' | 'handleSteer' | 'handleCancel' | 'isActorStopping' | 'isActiveTurnReadyToSteer'
  >;
}) {
  // Text that consists of spaces or line breaks counts as empty and can't be sent.
  const isEmpty = !draft.trim();
  const canSteer = chat.isActiveTurnReadyToSteer && !isEmpty;
  // By then the text is back in the field.
  const tell = (error: Error) => {
    // A cancelled preparation is not an error to show, so it is passed over silently.
    if (!(error instanceof TurnPreparationCancelledError)) onRefused(error.message);
  };
  // Takes the time at the moment of the click or key press, before any asynchronous work starts.
  const send = () => void chat.handleSubmit(draft, performance.now()).catch(tell);
  const steer = () => void chat.handleSteer(draft).catch(tell);

  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter keeps its default effect, a line break. During composition with an input method,
    // Enter confirms the suggested characters and must not send a half-written prompt.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    // Comes before the check for empty text, so that Enter in an empty field doesn't insert a line
    // break.
    event.preventDefault();
    if (isEmpty) return;
    if (isRunning && (event.metaKey || event.ctrlKey)) steer();
    else send();
  };

  // The buttons depend on two conditions. While a turn is running, an empty field shows just Stop,
  // and a filled one shows Stop, Steer and Queue. Without a running turn there is just Send, which
  // is disabled as long as the field is empty.
  return (
    <div className="u-prompt-frame">
      <textarea
        className="u-prompt__editor"
        aria-label="Message"
        rows={1}
        value={draft}
        placeholder={
          isRunning ? 'Enter to queue • Cmd/Ctrl+Enter to steer' : 'How can I help you today?'
        }
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <div className="u-prompt__foot">
        {isRunning && (
          <Button
            variant={isEmpty ? 'default' : 'outline'}
            size="sm"
            disabled={chat.isActorStopping}
            onClick={() => void chat.handleCancel()}
          >
            {chat.isActorStopping ? 'Stopping…' : 'Stop'}
          </Button>
        )}
        {isRunning && !isEmpty && (
          <Button variant="outline" size="sm" disabled={!canSteer} onClick={steer}>
            Steer
          </Button>
        )}
        {(!isRunning || !isEmpty) && (
          <Button size="sm" disabled={isEmpty} onClick={send}>
            <Icon icon={ArrowUp} />
            {isRunning ? 'Queue' : 'Send'}
          </Button>
        )}
      </div>
    </div>
  );
}

function Chat({ viewer, ...props }: ChatPageProps & { viewer: Viewer }) {
  const { conversationId, chatSessionKey, activeProject, availableProviders } = props;
  // Asynchronous code that began in an earlier render reads the current conversation from this
  // ref, because its own `conversationId` may be outdated.
  const activeConversationIdRef = useRef(conversationId);
  const locallyCreatedConversationIdRef = useRef<string | null>(null);
  // A layout effect runs before the browser paints and before ordinary effects, so those already
  // find the new ID. The mark for a locally created conversation applies until the next change of
  // conversation.
  useLayoutEffect(() => {
    activeConversationIdRef.current = conversationId;
    locallyCreatedConversationIdRef.current = null;
  }, [conversationId]);

  const thread = useChatThread({
    conversationId,
    chatSessionKey,
    locallyCreatedConversationIdRef,
    viewer: useMemo(
      () => ({
        id: viewer.id,
        displayName: viewer.display_name ?? null,
        email: viewer.primary_email ?? null,
      }),
      [viewer],
    ),
  });
  const { conversation } = thread;
  const { uiState, setUIState, dismissedError, setDismissedError } = useChatUiState({
    conversationId,
    conversation,
    isActorActive: thread.isActorBusy,
    onConversationUpdated: props.onConversationUpdated,
    onBusyChange: props.onBusyChange,
  });
  const { preferences, hasResolved } = useUserPreferences();
  const modelsArrival = useArrival(props.providersLoaded && hasResolved);

  // Once the conversation is loaded, its own project counts, even if that is null. The active
  // project applies just until then, or in a new chat.
  const projectId = conversation ? conversation.project_id : (activeProject?.id ?? null);
  const projectPath = activeProject?.path;
  // What somebody has begun to write is nothing for the next account.
  const scopeOf = (id: string | null) => `${viewer.id}/${composerDraftScopeKey(projectId, id)}`;
  const scopeKey = scopeOf(conversationId);
  const draft = useDraft(scopeKey);
  const scroller = useRef<HTMLDivElement>(null);
  // Built anew on each render, so its functions see the values of the render that they come from.
  // What may change during a submission has to be read from a ref, as `restore` does.
  const submission: SubmissionInputs = {
    model: {
      // The model of the conversation comes first. Without one, the user's preference is taken,
      // then the default of the providers, and the result is checked against the available
      // providers.
      selection: () =>
        conversation?.model_selection ??
        usableModelSelection(
          preferences.default_model_selection ?? availableProviders.default_model_selection,
          availableProviders,
        ),
      codingAgent: () =>
        conversation?.default_coding_executor ?? preferences.default_coding_agent ?? null,
      permissionMode: () => 'ask_first',
    },
    drafts: {
      scopeKey,
      set: (text) => setDraft(scopeKey, text),
      // A new chat may have got its conversation since then.
      restore: (key, text) => {
        // If a prompt was sent from a new chat and the conversation `c1` has opened since,
        // `conversationId` is still null here but the ref holds `c1`. The text then goes to the
        // draft of `c1`, where the user is now, and not to that of the new chat.
        const created = conversationId ? null : activeConversationIdRef.current;
        restoreDraft(created ? scopeOf(created) : (key ?? scopeKey), text);
      },
    },
    checkout: {
      bindingId: props.checkoutBindingId,
      ...(projectPath && {
        // Present only if the active project has a path, since there is no checkout to refresh
        // without one.
        refresh: () => refreshProjectCheckout(activeProject.id, projectPath),
      }),
    },
    // A prompt that comes with the window waits for the model that it is meant for.
    async beforeSend() {
      // The conversation already determines its model, so such a prompt needn't wait for the list
      // of providers.
      if (conversation?.model_selection) return;
      await withDeadline(() => modelsArrival, MODELS_PATIENCE_MS, NO_MODELS);
    },
    // Relies on offset 0 of the scroller being at the newest row, although the rows are listed
    // from old to new. A change to the layout of the scroller has to preserve that.
    followLatest: () => scroller.current?.scrollTo({ top: 0 }),
  };
  // `setupKickoffReady` requires the loaded conversation to match the opened one. In a new chat it
  // stays false, because the missing ID is undefined while `conversationId` is null.
  const chat = useChatController({
    accountId: viewer.id,
    chatSessionKey,
    conversationId,
    projectId,
    sessionId: useSessionId(),
    activeConversationIdRef,
    locallyCreatedConversationIdRef,
    thread,
    arePreferencesResolved: hasResolved,
    submission,
    setUIState,
    onConversationCreated: props.onConversationCreated,
    setupKickoff: props.setupKickoff,
    setupKickoffReady: hasResolved && conversation?.id === conversationId,
    onSetupKickoffHandled: props.onSetupKickoffHandled,
  });

  const { messages, answerPreview, previewConversationId } = thread;
  const { preparingMessages } = uiState;
  const rows = useMemo(() => {
    // A prompt in preparation can already be among the messages while it is still in the local
    // list. Leaving out known row IDs prevents it from appearing twice, along with a duplicate
    // React key.
    const known = new Set(messages.map(({ rowId }) => rowId));
    const preparing = preparingMessages.filter(({ rowId }) => !known.has(rowId));
    return applyAnswerPreview([...messages, ...preparing], answerPreview, previewConversationId);
  }, [messages, preparingMessages, answerPreview, previewConversationId]);
  const groups = useRowGroups(rows);
  const isLanding = rows.length === 0 && !conversationId;
  // More rows than messages, such as 5 to 4, mean that a prompt is still being prepared. The field
  // then behaves as during a running turn, so Stop is available and Enter queues.
  const isPreparing = rows.length > messages.length;
  useLatestUserTurn(
    props.latestUserTurnChannel,
    { conversationId, chatSessionKey, projectId },
    rows,
  );
  // A local error hides that of the thread. The thread's error isn't cleared on dismissal but
  // remembered, so the same one stays hidden and a different one appears.
  const error = uiState.error ?? (thread.error === dismissedError ? null : thread.error);
  const dismissError = () => {
    // Dismisses just the visible error. If the thread has one as well, it shows up next and needs
    // its own dismissal.
    if (uiState.error) setUIState({ error: null });
    else setDismissedError(thread.error);
  };

  const { findViewportChannel } = props;
  useEffect(() => {
    // The range of a search result usually starts in a text node, which can't be scrolled to, so
    // its parent element is used. The cleanup withdraws the function, so that nobody scrolls a
    // page that is gone.
    findViewportChannel.publish({
      revealRange: ({ startContainer }) =>
        startContainer.parentElement?.scrollIntoView({ block: 'center' }),
    });
    return () => findViewportChannel.publish(null);
  }, [findViewportChannel]);

  const latestMessages = useLatest(messages);
  const { handleRetryMessage } = chat;
  // Reads the messages through a getter instead of depending on them. Otherwise, each new message
  // would create another `retry`, and all groups and answers would be rendered again despite
  // `memo`.
  const retry = useCallback(
    ({ turnId, retryCommandId }: AssistantTranscriptRow) => {
      const prompt = latestMessages().find((row) => row.type === 'user' && row.turnId === turnId);
      void handleRetryMessage(prompt?.content ?? '', retryCommandId, turnId);
    },
    [latestMessages, handleRetryMessage],
  );

  // An open permission prompt takes the place of the text field. A draft survives this, because it
  // is kept in the store and not in the field.
  return (
    <section className={classNames('chat-area', isLanding && 'chat-area--landing')}>
      {props.headerSlot}
      {props.chatOverlay}
      <section
        ref={scroller}
        className="chat-thread-scroll"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
        tabIndex={0}
        aria-label="Conversation"
      >
        <div className="chat-thread">
          {isLanding && (
            <header className="chat-page__landing">
              <h2>What you want to build{activeProject && ` on ${activeProject.name}`}</h2>
              <p>What can I help you with today?</p>
            </header>
          )}
          {thread.hasMoreOlder && (
            <Button
              variant="ghost"
              size="sm"
              disabled={thread.isLoadingOlder}
              onClick={() => void thread.loadOlder()}
            >
              Earlier messages
            </Button>
          )}
          {thread.isLoading && rows.length === 0 && <Skeleton className="chat-page__loading" />}
          {[...groups].map(([place, group]) => (
            <RowGroup
              key={place}
              rows={group}
              resolveAuthor={thread.resolveQueuedAuthor}
              onRetry={retry}
            />
          ))}
        </div>
      </section>
      <div className="chat-controls">
        {error && <ErrorBanner title={error} onDismiss={dismissError} />}
        {chat.connectionStatus === 'reconnecting' && thread.isActorActive && (
          <WorkingIndicator label="Connection interrupted. Reconnecting automatically." />
        )}
        <Queue messages={thread.queuedMessages} chat={chat} />
        {chat.pendingPermissionPrompt ? (
          <PermissionPromptCard
            prompt={chat.pendingPermissionPrompt}
            selectedChoiceId={chat.selectedPermissionChoiceId}
            onSelect={(choice) => void chat.handlePermissionChoice(choice)}
            onDeny={() => void chat.handlePermissionDeny()}
          />
        ) : (
          <PromptField
            draft={draft}
            onChange={(text) => setDraft(scopeKey, text)}
            onRefused={(error) => setUIState({ error })}
            isRunning={thread.isActorActive || isPreparing}
            chat={chat}
          />
        )}
      </div>
    </section>
  );
}

/** A conversation as text, with all that can be done in it. */
export function ChatPage(props: ChatPageProps) {
  // Draws nothing until a user is known. The check is made here, outside the inner component,
  // because hooks must not be called conditionally and those in there need a viewer.
  const { user } = useAuth();
  return user && <Chat viewer={user} {...props} />;
}
