import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { hostOperationClient } from '../../services/cloud/host-operations/host-operation-client';
import { rememberPromptPreview } from '../prompt-preview';
import type { ConversationChange } from '../records/conversation-metadata';
import type { Presence } from './pending-prompts';
import { accountChanged } from './sending-page';
import { TurnPreparationCancelledError } from './submission-error';
import type { SubmissionInputs } from './submission-inputs';

/** The state and functions of a chat page that are used to create its conversation. */
export interface OpeningPage {
  projectId: string | null;
  /** The ID of the conversation in the page's URL, or null for a new chat. */
  conversationId: string | null;
  /**
   * Returns the ID of the conversation that was created for this page, even if the page's URL doesn't contain it yet.
   */
  createdConversationId(): string | null;
  heldConversation(id: string): Conversation | null;
  inputs: Pick<SubmissionInputs, 'model' | 'drafts' | 'checkout' | 'onWorkspaceProvisioningChange'>;
  presence(conversationId: string | null): Presence;
  /** Opens a newly created conversation on the page. */
  adopt(conversation: Conversation): void;
  activateConversation(conversationId: string): void;
  setConversation(change: ConversationChange): void;
  onConversationChanged(conversation: Conversation): void;
  showError(message: string | null): void;
}

type IsCancelled = () => boolean;

const NEVER: IsCancelled = () => false;

/** Provides the conversation for the prompts of a page, and creates it if there is none yet. */
export class ConversationOpener {
  private opening: Promise<string> | null = null;

  constructor(private readonly page: () => OpeningPage) {}

  /** Returns the ID of the page's conversation. Simultaneous calls get the same ID. */
  ensureConversation = async (promptText?: string, isCancelled = NEVER): Promise<string> => {
    if (this.opening) {
      const id = await this.opening.catch((error: unknown) => {
        if (!(error instanceof TurnPreparationCancelledError) || isCancelled()) throw error;
        return this.ensureConversation(promptText, isCancelled);
      });
      if (promptText) rememberPromptPreview(id, promptText);
      return id;
    }
    const opening = this.open(promptText, isCancelled);
    this.opening = opening;
    try {
      return await opening;
    } finally {
      this.opening = null;
    }
  };

  private async open(promptText: string | undefined, isCancelled: IsCancelled): Promise<string> {
    const { conversationId, createdConversationId, heldConversation } = this.page();
    const target = conversationId ?? createdConversationId();
    if (!target) return this.create(promptText, isCancelled);
    const conversation = heldConversation(target);
    if (promptText && !conversation?.title) rememberPromptPreview(target, promptText);
    if (conversation) {
      if (promptText !== undefined) void this.saveModel(conversation);
      await this.ensureWorkspace(conversation, isCancelled);
    }
    return target;
  }

  /**
   * Saves the selected model as the chat's model if the chat has none yet. A chat has no model if no AI was available
   * when the chat was created.
   */
  private async saveModel({ id, model_selection, access_role }: Conversation): Promise<void> {
    const selection = this.page().inputs.model.lastingSelection();
    if (model_selection || !selection || access_role === 'collaborator') return;
    try {
      const saved = await cloudApi.updateConversation(id, { model_selection: selection });
      const { model_selection: kept } = saved;
      this.page().setConversation((current) => current && { ...current, model_selection: kept });
    } catch (error) {
      // Only logs the error, because the next prompt tries to save the model again.
      console.warn('Failed to save the chat’s model:', error);
    }
  }

  private async create(promptText: string | undefined, isCancelled: IsCancelled): Promise<string> {
    const { inputs, projectId } = this.page();
    const { checkout } = inputs;
    const bindingId = checkout?.refresh ? await checkout.refresh() : checkout?.bindingId;
    this.throwIfCanceled(isCancelled);
    // Reads the model only now, because the list of models may have finished loading during `checkout.refresh()`.
    const { model } = this.page().inputs;
    const conversation = await cloudApi.createConversation({
      ...(projectId && { project_id: projectId }),
      ...(bindingId && { checkout_binding_id: bindingId }),
      model_selection: model.lastingSelection(),
      default_coding_executor: model.codingAgent(),
      permission_mode: model.permissionMode(),
    });
    const { id, title } = conversation;
    this.page().adopt(conversation);
    inputs.drafts?.rejoin?.();
    if (promptText && !title) rememberPromptPreview(id, promptText);
    this.showConversation(conversation);
    this.page().activateConversation(id);
    await this.ensureWorkspace(conversation, NEVER);
    return id;
  }

  /** Asks the host to prepare a workspace for a collaborator's chat, because the chat runs on the host's computer. */
  private async ensureWorkspace(conversation: Conversation, isCancelled: IsCancelled) {
    const { access_role, project_id, execution_binding_id } = conversation;
    if (access_role !== 'collaborator' || !project_id || execution_binding_id) return;
    const { inputs, showError } = this.page();
    inputs.onWorkspaceProvisioningChange?.(true);
    showError('Preparing workspace...');
    try {
      const result = await hostOperationClient.provisionOwnerHostedWorkspace(conversation.id);
      this.throwIfCanceled(isCancelled);
      if (!result.success) {
        if (result.conversation) {
          this.showConversation(result.conversation);
          showError(null);
          throw new TurnPreparationCancelledError();
        }
        throw new Error(result.error || 'The host could not prepare the workspace.');
      }
      const provisioned = result.conversation ?? (await cloudApi.getConversation(conversation.id));
      this.throwIfCanceled(isCancelled);
      this.showConversation(provisioned);
      showError(null);
    } finally {
      inputs.onWorkspaceProvisioningChange?.(false);
    }
  }

  private throwIfCanceled(isCancelled: IsCancelled): void {
    if (isCancelled()) throw new TurnPreparationCancelledError();
    if (this.page().presence(null) === 'signed-out') throw accountChanged();
  }

  private showConversation(conversation: Conversation): void {
    this.page().setConversation(conversation);
    this.page().onConversationChanged(conversation);
  }
}
