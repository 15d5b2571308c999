import { useCallback, useEffect, useMemo, useState } from 'react';
import { permissionModeFor } from '../../../base/common/guest-permissions';
import type { ChatInputProps } from '../composer/chat-input-props';
import { CLASSIFIER } from '../composer/models/auto-access';
import type { AutoRouteOption } from '../composer/models/auto-route-option';
import { matchKeyboardShortcut } from '../composer/shortcuts/keyboard-shortcuts';
import { TurnPreparationCancelledError } from '../conversation/sending/submission-error';
import { isModalOpen } from '../kit';
import { useLatest } from '../kit/use-latest';
import {
  isRehearsal,
  isSameModel,
  type ModelSelection,
  modelLabel,
  modelProviderOf,
} from '../services/cloud/credentials/model-selection';
import { isOnHostDesktop } from '../services/placement/can-use-project-here';
import { platformService } from '../services/platform/platform-service';
import type { ChatPageProps } from './chat-page-props';
import { useAttachmentHandlers } from './use-attachment-handlers';
import type { ChatSession } from './use-chat-session';
import type { useComposerGate } from './use-composer-gate';
import { useQueuedRecall } from './use-queued-recall';

/** Keys that reach the composer from anywhere on the page; each press counts. */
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

interface ChatInputInputs
  extends Pick<ReturnType<typeof useComposerGate>, 'composer' | 'sendFacts'> {
  viewerId: string;
  session: ChatSession;
  page: Pick<
    ChatPageProps,
    'conversationId' | 'activeProject' | 'isOnScreen' | 'onNavigateToSettings'
  >;
}

/** Stands for the model where the host's computer chooses it. */
const HOSTS_AI: AutoRouteOption = {
  active: true,
  label: 'Host’s AI',
  classifier: CLASSIFIER,
  onSelect() {},
};

/** What the chat gives to its composer. */
export function useChatInput(inputs: ChatInputInputs) {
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
  const onRecallQueuedMessage = useQueuedRecall({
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
    /** The text is back in the field by then. */
    const tellRefusal = async (sending: Promise<void>) => {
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
        const sending = tellRefusal(chat.handleSubmit(text, clickMonotonicMs));
        // It stands in the chat, and comes back by itself: the field is free for the next one.
        if (isHeldBack()) sending.catch(() => {});
        else await sending;
        // The agent may want to press something on the page.
        void marking?.cancel();
      },
      onSteer: (text: string) => tellRefusal(latest().session.chat.handleSteer(text)),
      onCancel: () => void latest().session.chat.handleCancel(),
      async onModelChange(selection: ModelSelection) {
        const { parts, modelChanged } = latest().session;
        const { modelSelection, handleModelChange } = parts.model;
        const { providers } = parts.reach;
        parts.auto.selectManual();
        const isNews = parts.arePreferencesResolved && !isSameModel(selection, modelSelection);
        if (!(await handleModelChange(selection)) || !isNews) return;
        modelChanged(modelLabel(selection, providers), modelProviderOf(selection, providers));
      },
      onPermissionModeChange: (mode) =>
        void latest().session.parts.permission.handlePermissionModeChange(mode),
      onConnectProvider: () => latest().page.onNavigateToSettings('api-keys'),
      onOpenBilling: () => latest().page.onNavigateToSettings('billing'),
    } satisfies Partial<ChatInputProps>;
  }, [latest]);

  const isNewOnHost = page.conversationId === null && isOnHostDesktop(page.activeProject);
  const isForHost = runtime.isCollaboratorConversation || isNewOnHost;
  const isRehearsing = isRehearsal(model.modelSelection, reach.providers);
  // All of it stays the same while an answer grows: the composer is not drawn anew for it.
  const input: ChatInputProps = {
    ...handlers,
    // Marks and their pictures wait for their turn.
    isSteerReady:
      chat.isActiveTurnReadyToSteer &&
      pills.contextPills.every(({ kind }) => kind !== 'browser_annotation'),
    sendFacts,
    isThinking: composer.isThinking,
    // The heading above it asks already.
    ...(composer.showChatLanding &&
      attachments.attachments.length === 0 && { placeholderText: 'Describe it in your own words' }),
    showStopButton: composer.showStopButton,
    isStopping: composer.isStopping,
    sessionId,

    attachments: attachments.attachments,
    onFilesSelected: handleFilesSelected,
    onRemoveAttachment: attachments.remove,
    onOpenAttachment: parts.files.openAttachment,

    modelSelection: model.modelSelection,
    availableProviders: reach.providers,
    localAutoRoute: isForHost && (isNewOnHost || isRehearsing) ? HOSTS_AI : auto.option,
    onManagedCreditsRefresh: credits.refresh,
    isFreePlan: credits.billing?.is_default_plan,
    onOpenBilling: credits.billingEnabled ? handlers.onOpenBilling : undefined,
    permissionMode: permissionModeFor(isForHost, permission.permissionMode),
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
