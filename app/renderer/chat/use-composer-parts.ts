/*
 * Assembles the state of the next prompt and the functions with which submission reads it. Credits
 * and preferences first decide which providers are within reach, and the model selection and
 * automatic routing then work with those. The draft, attachments and context pills share a scope
 * key, so they move together when a separate draft begins during the creation of a chat. The
 * `submission` object passes getters and callbacks from these hooks on to the sending code.
 */
import { type RefObject, useEffect, useMemo } from 'react';
import { includedUsageNotice } from '../account/billing/included-usage-notice';
import { useBillingSummary, useManagedCredits } from '../account/billing/use-managed-credits';
import { useUserPreferences } from '../account/preferences/user-preferences';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import { useAttachments } from '../attachments/use-attachments';
import { useConversationAttachments } from '../attachments/use-conversation-attachments';
import { useAutoModelRouting } from '../composer/models/use-auto-model-routing';
import { useCodingAgentSelection } from '../composer/settings/use-coding-agent-selection';
import { useComposerDraft } from '../composer/settings/use-composer-draft';
import { useContextUsage } from '../composer/settings/use-context-usage';
import { useModelSelection } from '../composer/settings/use-model-selection';
import { usePermissionMode } from '../composer/settings/use-permission-mode';
import type { SubmissionInputs } from '../conversation/sending/submission-inputs';
import type { ChatThread } from '../conversation/thread/chat-thread';
import { useContextPills } from '../quotes/use-context-pills';
import { isSimulatedAiUsedAsFallback } from '../services/cloud/credentials/model-selection';
import type { ChatPageProps } from './chat-page-props';
import { getCreditAccess, getModelAccess } from './credit-access';
import { useNextDraftDuringChatCreation } from './use-separate-drafts';

interface ComposerStateInputs
  extends Pick<
    ChatPageProps,
    'conversationId' | 'availableProviders' | 'providersLoaded' | 'fileViewer'
  > {
  accountId: string;
  projectId: string | null;
  activeConversationIdRef: RefObject<string | null>;
  thread: ChatThread;
  showError(message: string | null): void;
}

/**
 * Joins the names into one string, because strings compare by value: new message arrays with the
 * same files give an equal result. For example, a message with a and b and a queued one with c
 * give three lines. Messages without attachments add nothing.
 */
const listAttachmentIds = ({ messages, queuedMessages }: ChatThread): string =>
  [...messages, ...queuedMessages]
    .flatMap((message) => ('attachmentFilenames' in message && message.attachmentFilenames) || [])
    .join('\n');

/**
 * Returns the user's credits. The service's response also says whether the user has chosen to pay with credits. If the
 * loaded preferences say otherwise, they are outdated and are loaded again.
 */
function useCredits() {
  const credits = useManagedCredits();
  const { preferences, hasResolved, refreshPreferences } = useUserPreferences();
  // Both requests must have finished loading. Until then, the composer reports its models as not
  // known.
  const isKnown = !useBillingSummary().isPending && credits.status !== 'loading';

  const { summary, billing } = credits;
  // Only a summary that is explicitly marked as not stale counts. A missing or stale one gives
  // null, which rules out the comparison below.
  const storedChoice = summary?.stale === false ? summary.wallet_preference : null;
  // A stored choice of true against a loaded preference of false is outdated, for example. A
  // preference of null isn't compared, and neither is anything before the preferences have
  // resolved.
  const isOutdated =
    hasResolved &&
    billing?.wallet_spend_mode === 'user_choice' &&
    typeof storedChoice === 'boolean' &&
    preferences.wallet_enabled !== null &&
    preferences.wallet_enabled !== storedChoice;
  // A failed refresh is ignored. It isn't repeated with every render, because the effect waits for
  // one of its dependencies to change.
  useEffect(() => {
    if (isOutdated) refreshPreferences({ background: true }).catch(() => {});
  }, [isOutdated, refreshPreferences]);

  return { ...credits, isKnown, usageNotice: includedUsageNotice(credits) };
}

/** Provides everything that belongs to the next prompt: text, files, context items, model, agent and permissions. */
export function useComposerState(inputs: ComposerStateInputs) {
  const { accountId, conversationId, activeConversationIdRef, thread, showError } = inputs;
  const { conversation, setConversation } = thread;
  const { preferences, hasResolved } = useUserPreferences();
  const credits = useCredits();
  const { status, summary, billingEnabled, billing } = credits;
  const walletSpendMode = billing?.wallet_spend_mode;
  const { wallet_enabled: walletPreference } = preferences;
  const { availableProviders } = inputs;
  // Depends on single fields, because `useCredits` returns a new object with every render and
  // would defeat the memo.
  const reach = useMemo(() => {
    const facts = { status, summary, billingEnabled, walletSpendMode };
    return getCreditAccess(facts, walletPreference, availableProviders);
  }, [status, summary, billingEnabled, walletSpendMode, walletPreference, availableProviders]);

  const {
    separateKey,
    createdConversationId,
    startSeparateDrafts: keepApart,
    mergeSeparateDrafts: rejoin,
  } = useNextDraftDuringChatCreation(activeConversationIdRef);
  // The page's own ID wins. The created ID fills the gap while a new chat exists but the page
  // still has no ID for it.
  const conversationFacts = {
    conversationId: conversationId ?? createdConversationId,
    activeConversationIdRef,
  };
  const draft = useComposerDraft({
    ...conversationFacts,
    projectId: inputs.projectId,
    separateKey,
  });
  // Needs the draft's scope key and so comes after the draft. A separate key takes precedence,
  // which puts new files and pills with the separate draft instead of the prompt that is being
  // sent.
  const chat = { ...conversationFacts, scopeKey: separateKey ?? draft.composerScopeKey };
  const attachments = useAttachments(chat);
  const files = useConversationAttachments({
    conversationId,
    namedFiles: listAttachmentIds(thread),
    isLeaving: attachments.isLeaving,
    openBeside: inputs.fileViewer.openAttachment,
  });
  const pills = useContextPills(chat);

  const page = { conversationId, conversation, setConversation, showError };
  const model = useModelSelection({ ...page, availableProviders: reach.providers });
  const auto = useAutoModelRouting({
    accountId,
    modelSelection: model.modelSelection,
    availableProviders: reach.providers,
    arePreferencesResolved: hasResolved,
    saveSelection: (selection) => void model.handleModelChange(selection),
  });
  const agent = useCodingAgentSelection(page, preferences.default_coding_agent);
  const permission = usePermissionMode({ ...page, projectId: inputs.projectId });
  // With no conversation, the left side is undefined, which doesn't equal a null ID. A new chat
  // therefore passes no model to the context usage.
  const isLoaded = conversation?.id === conversationId && inputs.providersLoaded;
  const context = useContextUsage({
    conversationId,
    modelSelection: isLoaded ? model.modelSelection : null,
  });

  const submission = {
    model: {
      selection: () => model.modelSelection,
      // Gives null when simulated AI is only the fallback, which keeps that substitute apart from
      // a selection that should last.
      lastingSelection: () =>
        isSimulatedAiUsedAsFallback(model.modelSelection, reach.providers)
          ? null
          : model.modelSelection,
      codingAgent: () => agent.codingAgent,
      permissionMode: () => permission.permissionMode,
      ...(auto.option && { route: auto.resolve }),
    },
    drafts: {
      scopeKey: draft.composerScopeKey,
      restore: draft.restoreDraft,
      // Binds the current scope key, so the sending code only has to supply the command ID.
      keepApart: (commandId) => keepApart(draft.composerScopeKey, commandId),
      rejoin,
    },
    attachments: {
      ...attachments.submission,
      // Hands the sent attachments to the conversation's files as soon as submission reports them.
      onSubmitted: (sent) => files.rememberSubmittedAttachments(sent as ComposerAttachment[]),
    },
    pills: pills.submission,
  } satisfies SubmissionInputs;
  const access = getModelAccess(model.modelSelection, reach, inputs.availableProviders);
  // A new chat counts as known at once. An existing chat must be loaded first: with the ID 'a' and
  // no conversation yet, `isModelUnavailable` stays false, so no model is called unavailable too
  // early.
  const isModelKnown = !conversationId || conversation?.id === conversationId;
  return {
    arePreferencesResolved: hasResolved,
    areModelsKnown: inputs.providersLoaded && credits.isKnown,
    credits,
    reach,
    modelAccess: { ...access, isModelUnavailable: isModelKnown && access.isModelUnavailable },
    draft,
    attachments,
    files,
    pills,
    model,
    auto,
    agent,
    permission,
    context,
    submission,
  };
}
