import { useCallback, useEffect, useMemo, useState } from 'react';
import { getPermissionMode } from '../../../base/common/collaborator-permissions';
import type { ChatInputProps } from '../composer/chat-input-props';
import { CLASSIFIER } from '../composer/models/auto-model-access';
import type { AutoRouteOption } from '../composer/models/auto-route-option';
import { matchKeyboardShortcut } from '../composer/shortcuts/keyboard-shortcuts';
import { TurnPreparationCancelledError } from '../conversation/sending/submission-error';
import { isModalOpen } from '../kit';
import { useLatest } from '../kit/use-latest';
import {
  isSameModel,
  isSimulatedAiModel,
  type ModelSelection,
  modelLabel,
  modelProviderOf,
} from '../services/cloud/credentials/model-selection';
import { runsNewChatsOnHostComputer } from '../services/placement/can-use-project-here';
import { platformService } from '../services/platform/platform-service';
import type { ChatPageProps } from './chat-page-props';
import { useAttachmentHandlers } from './use-attachment-handlers';
import type { ChatSession } from './use-chat-session';
import type { useComposerAvailability } from './use-composer-gate';
import { useUnqueueMessage } from './use-queued-recall';

/**
 * Counts how often the user has pressed the keyboard shortcuts for the composer and for dictation. The composer reacts
 * when a count increases.
 */
function useComposerShortcuts(isOnScreen: boolean) {
  const [presses, setPresses] = useState({ composer: 0, dictation: 0 });
  const press = useCallback(
    (name: keyof typeof presses) =>
      setPresses((counts) => ({ ...counts, [name]: counts[name] + 1 })),
    [],
  );
  useEffect(() => {
    if (!isOnScreen) return;
    const onKeyDown = (event: KeyboardEvent) => {
      const name = matchKeyboardShortcut(event, platformService.isMac());
      if (!name || isModalOpen()) return;
      event.preventDefault();
      press(name);
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [press, isOnScreen]);
  return { presses, press };
}

interface ChatInputDependencies
  extends Pick<ReturnType<typeof useComposerAvailability>, 'composer' | 'sendFacts'> {
  viewerId: string;
  session: ChatSession;
  page: Pick<
    ChatPageProps,
    'conversationId' | 'activeProject' | 'isOnScreen' | 'onNavigateToSettings'
  >;
}

/**
 * Shown instead of the selected model if the chat uses the AI account of another person, who shares the project with
 * the user.
 */
const HOST_AI_OPTION: AutoRouteOption = {
  active: true,
  label: 'Host’s AI',
  classifier: CLASSIFIER,
  onSelect() {},
};

/** Returns the props of the chat's composer. */
export function useChatInputProps(inputs: ChatInputDependencies) {
  const { session, composer, sendFacts, page } = inputs;
  const { chat, thread, runtime, parts, sessionId } = session;
  const { draft, attachments, pills, model, auto, permission, credits, reach } = parts;
  const { presses, press } = useComposerShortcuts(page.isOnScreen);
  const latest = useLatest(inputs);

  const { handleFilesSelected, handleRetryAttachment } = useAttachmentHandlers({
    sessionId,
    conversationId: page.conversationId,
    ensureConversation: session.ensureConversation,
    attachments,
  });
  const onRecallQueuedMessage = useUnqueueMessage({
    viewerId: inputs.viewerId,
    conversationId: page.conversationId,
    queuedMessages: thread.queuedMessages,
    cancelQueuedForRecall: chat.cancelQueuedForRecall,
    getQueuedCommandState: chat.getQueuedCommandState,
    showError: session.showError,
    restoreDraft: draft.restoreDraft,
    composer: useMemo(() => {
      const held = () => latest().session.parts;
      return {
        attachments: () => held().attachments.attachments,
        pills: () => held().pills.contextPills,
        reservedPills: () => held().pills.reservedContextPills,
        restoreAttachments: (id, files) => void held().attachments.restoreQueued(id, files),
        setPills: (next) => void held().pills.setContextPills(next),
      };
    }, [latest]),
  });

  const handlers = useMemo(() => {
    /** Shows the error if a prompt could not be sent. The prompt's text has already returned to the composer. */
    const showFailure = async (sending: Promise<void>) => {
      try {
        await sending;
      } catch (error) {
        if (!(error instanceof TurnPreparationCancelledError)) {
          latest().session.showError((error as Error).message);
        }
        throw error;
      }
    };
    return {
      async onSubmit(text: string, clickMonotonicMs: number) {
        const { chat, marking, isHeldBack } = latest().session;
        const sending = showFailure(chat.handleSubmit(text, clickMonotonicMs));
        // Doesn't wait for a delayed prompt, so that the user can write the next one. The chat already shows the
        // prompt, and its text returns to the composer if it can't be sent.
        if (isHeldBack()) sending.catch(() => {});
        else await sending;
        // Stops annotating the page, because the agent may need to use it.
        void marking?.cancel();
      },
      onSteer: (text: string) => showFailure(latest().session.chat.handleSteer(text)),
      onCancel: () => void latest().session.chat.handleCancel(),
      async onModelChange(selection: ModelSelection) {
        const { parts, modelChanged } = latest().session;
        const { modelSelection, handleModelChange } = parts.model;
        const { providers } = parts.reach;
        parts.auto.selectManual();
        const isOtherModel =
          parts.arePreferencesResolved && !isSameModel(selection, modelSelection);
        const isChanged = await handleModelChange(selection);
        if (!isChanged || !isOtherModel) return;
        modelChanged(modelLabel(selection, providers), modelProviderOf(selection, providers));
      },
      onPermissionModeChange: (mode) =>
        void latest().session.parts.permission.handlePermissionModeChange(mode),
      onConnectProvider: () => latest().page.onNavigateToSettings('api-keys'),
      onOpenBilling: () => latest().page.onNavigateToSettings('billing'),
    } satisfies Partial<ChatInputProps>;
  }, [latest]);

  const isNewOnHost =
    page.conversationId === null && runsNewChatsOnHostComputer(page.activeProject);
  const isForHost = runtime.isCollaboratorConversation || isNewOnHost;
  const isRehearsing = isSimulatedAiModel(model.modelSelection, reach.providers);
  // These props don't change while an answer grows, so that the composer isn't rendered again for each piece of text.
  const input: ChatInputProps = {
    ...handlers,
    isSteerReady:
      chat.isActiveTurnReadyToSteer &&
      pills.contextPills.every(({ kind }) => kind !== 'browser_annotation'),
    sendFacts,
    isThinking: composer.isThinking,
    // An empty chat has a heading that asks what to build, so the placeholder doesn't repeat the question.
    ...(composer.showChatLanding &&
      attachments.attachments.length === 0 && {
        placeholderText: 'Describe your idea in your own words',
      }),
    showStopButton: composer.showStopButton,
    isStopping: composer.isStopping,
    sessionId,

    attachments: attachments.attachments,
    onFilesSelected: handleFilesSelected,
    onRemoveAttachment: attachments.remove,
    onOpenAttachment: parts.files.openAttachment,

    modelSelection: model.modelSelection,
    availableProviders: reach.providers,
    localAutoRoute: isForHost && (isNewOnHost || isRehearsing) ? HOST_AI_OPTION : auto.option,
    onManagedCreditsRefresh: credits.refresh,
    isFreePlan: credits.billing?.is_default_plan,
    onOpenBilling: credits.billingEnabled ? handlers.onOpenBilling : undefined,
    permissionMode: getPermissionMode(isForHost, permission.permissionMode),
    isPermissionModeSaving: permission.isPermissionModeSaving,
    hostControlsDisabled: isForHost || !parts.arePreferencesResolved,
    isForHost,

    contextPills: pills.contextPills,
    onRemoveContextPill: pills.removeContextPill,
    onUpdateSelectedTextComment: pills.updateSelectedTextComment,
    contextUsage: parts.context.contextUsage,

    textPlace: draft.composerScopeKey,
    initialDraft: draft.currentComposerDraft,
    onDraftChange: draft.onDraftChange,
    onRecallQueuedMessage,
    autoFocus: page.conversationId === null,
    focusRequestKey: presses.composer,
    dictationRequestKey: presses.dictation,
  };
  return {
    input,
    focusComposer: useCallback(() => press('composer'), [press]),
    handleRetryAttachment,
  };
}
