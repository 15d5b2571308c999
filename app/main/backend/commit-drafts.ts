/*
 * Translates a commit draft request from snake_case to the camelCase form of the draft client,
 * which is obtained anew for each draft.
 */
import type { GenerateCommitDraft } from '../../features/project-source/main/workspace/actions/draft-commit';
import type { Backend } from './backend';
import { getReadyDraftSidecar } from './ready-sidecar-client';

/** Asks the agent runtime's model, once the runtime is there. */
export const createCommitDrafts =
  (getBackend: () => Backend | null): GenerateCommitDraft =>
  async ({ branch, conversation_title, model_selection, changed_files, diff, ...more }) => {
    const client = await getReadyDraftSidecar(getBackend());
    // Null becomes undefined for the optional values. A selection with a null effort keeps its
    // provider and model, whereas a missing selection is left undefined as a whole.
    return client.generateCommitDraft({
      branch: branch ?? undefined,
      conversationTitle: conversation_title ?? undefined,
      modelSelection: model_selection
        ? {
            provider: model_selection.provider,
            modelId: model_selection.model_id,
            effort: model_selection.effort ?? undefined,
          }
        : undefined,
      changedFiles: changed_files,
      diff,
      fundingConversationId: more.funding_conversation_id,
    });
  };
