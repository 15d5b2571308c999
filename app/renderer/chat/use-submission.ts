/*
 * Assembles everything that sending a prompt needs from the page, the thread, the composer and the
 * connection, but sends nothing itself. The conversation function is built first, because the
 * annotation picker needs it, and the picker in turn supplies the function that cancels
 * annotations. The `beginning` object is shared, so creating a conversation and sending a prompt
 * use the same model, drafts and checkout.
 */
import { getAnswerRowId } from '../conversation/rows/build-assistant-row';
import type { useConversationRuntime } from '../conversation/runtime/use-conversation-runtime';
import type { SubmissionInputs } from '../conversation/sending/submission-inputs';
import { useGetOrCreateConversation } from '../conversation/sending/use-conversation-opener';
import type { ChatThread } from '../conversation/thread/chat-thread';
import type { ChatConnection } from '../conversation/thread/use-chat-web-socket';
import type { OpenConversation } from '../conversation/use-open-conversation';
import { refreshProjectCheckout } from '../services/placement/refresh-project-checkout';
import type { useChatViewport } from '../transcript/scrolling/use-chat-viewport';
import type { ChatPageProps } from './chat-page-props';
import type { useComposerState } from './use-composer-parts';
import { useAnnotationPicker } from './use-page-annotations';
import type { useRestorePromptToComposer } from './use-restore-prompt';
import { useHoldPromptsUntilReady } from './use-send-gate';

/**
 * Several fields are results of other hooks, which therefore have to run earlier in the same
 * render.
 */
interface PromptSubmissionContext {
  page: ChatPageProps;
  open: OpenConversation;
  projectId: string | null;
  thread: ChatThread;
  runtime: Pick<
    ReturnType<typeof useConversationRuntime>,
    'runsOnThisDevice' | 'onWorkspaceProvisioningStateChange'
  >;
  parts: ReturnType<typeof useComposerState>;
  connection: ChatConnection;
  viewport: ReturnType<typeof useChatViewport>;
  preparation: Pick<SubmissionInputs, 'onTurnPreparing' | 'onTurnPreparationFailed'>;
  restorePromptToComposer: ReturnType<typeof useRestorePromptToComposer>;
  showError(message: string | null): void;
}

/** Returns the functions that send the chat's prompts and create its conversation. */
export function usePromptSubmissionFunctions(context: PromptSubmissionContext) {
  const { page, open, projectId, thread, runtime, parts, connection, viewport } = context;
  const { preparation, restorePromptToComposer, showError } = context;
  const { conversationId, activeProject } = page;
  // Without a path, or if the chat runs on another device, this is falsy and the checkout gets no
  // `refresh` function.
  const projectPath = runtime.runsOnThisDevice && activeProject?.path;
  const beginning = {
    model: parts.submission.model,
    drafts: parts.submission.drafts,
    checkout: {
      bindingId: page.checkoutBindingId,
      ...(projectPath && {
        refresh: () => refreshProjectCheckout(activeProject.id, projectPath),
      }),
    },
    onWorkspaceProvisioningChange: runtime.onWorkspaceProvisioningStateChange,
  };
  const ensureConversation = useGetOrCreateConversation({
    open,
    conversationId,
    projectId,
    inputs: beginning,
    activateConversation: connection.activateConversation,
    setConversation: thread.setConversation,
    onConversationChanged: page.onConversationCreated,
    showError,
  });
  const marking = useAnnotationPicker({ parts, ensureConversation, showError });

  // A conversation that already has a model doesn't wait for the second condition. Otherwise
  // `beforeSend` waits until the models and the preferences are known.
  const {
    sendConditions: conditions,
    isHeldBack,
    beforeSend,
  } = useHoldPromptsUntilReady(
    Boolean(thread.conversation?.model_selection),
    parts.areModelsKnown && parts.arePreferencesResolved,
  );
  // The order matters, because later entries replace earlier ones with the same key: `beginning`
  // wins over `parts.submission`, and `preparation` over everything above it.
  const inputs: SubmissionInputs = {
    ...parts.submission,
    ...beginning,
    // Doesn't wait for the prompt's files. If they are lost, the restoring function shows the
    // error itself.
    putBack: (command) => void restorePromptToComposer(command),
    beforeSend,
    isHeldBack,
    // The row's ID is derived from the command's ID, so the viewport can be told which row to
    // expect from the sent prompt alone.
    showSent: ({ command_id }) => viewport.viewport.expectAnswer(getAnswerRowId(command_id)),
    clearFinishedBackgroundTasks: page.clearFinishedBackgroundTasks,
    ...(marking && { cancelAnnotations: () => marking.cancel() }),
    ...preparation,
  };
  // `useHoldPromptsUntilReady` publishes only an empty state, on unmount. The actual conditions
  // have to be published to `sendConditions` by the code that receives it.
  return { inputs, ensureConversation, marking, sendConditions: conditions, isHeldBack };
}
