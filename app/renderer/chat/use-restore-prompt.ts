/*
 * Puts a prompt back in two stages: the text and the context pills at once, the files after they
 * have been loaded. If loading fails, the first stage stays in place and only an error is shown.
 */
import { useCallback } from 'react';
import { loadQueuedAttachments } from '../attachments/load-queued-attachments';
import { getAttachmentNames } from '../conversation/actor/actor-command';
import { parseContextPills } from '../conversation/pills/parse-context-pills';
import { useLatest } from '../kit/use-latest';
import type { ActorCommand } from '../services/cloud/actors/actor-records';
import type { useComposerState } from './use-composer-parts';

interface RestorePromptInputs {
  parts: ReturnType<typeof useComposerState>;
  showError(message: string): void;
}

const FILES_MISSING = 'The files of this message could not be restored. Attach them again.';

/** Returns a function that restores a canceled prompt in the composer, with its files and context items. */
export function useRestorePromptToComposer(
  inputs: RestorePromptInputs,
): (canceledPrompt: ActorCommand) => Promise<void> {
  // Lets the returned function keep its identity while the composer changes, and still start from
  // the current parts.
  const latest = useLatest(inputs);
  return useCallback(
    async (command) => {
      const { conversation_id, content, metadata } = command;
      const { parts, showError } = latest();
      const { draft, pills, attachments } = parts;
      draft.restoreDraft(null, content);
      pills.setContextPills((current) => {
        const currentIds = current.map(({ id }) => id);
        const promptPills = parseContextPills(metadata.context_pills) ?? [];
        // The prompt's pills go first, and a pill that is already present isn't added twice.
        // Prompt pills 1 and 2 with current pills 2 and 3 give 1, 2, 3.
        return [...promptPills.filter(({ id }) => !currentIds.includes(id)), ...current];
      });
      // Used to load only what isn't attached: for files x and y with x attached, only y is
      // fetched.
      const attachedIds = attachments.attachments.map(({ attachment_id }) => attachment_id);
      // `getAttachmentNames` returns the IDs of uploaded files, not their names.
      const missingIds =
        getAttachmentNames(command)?.filter((id) => !attachedIds.includes(id)) ?? [];
      try {
        const files = await loadQueuedAttachments(conversation_id, missingIds);
        attachments.restoreQueued(conversation_id, files);
      } catch {
        showError(FILES_MISSING);
      }
    },
    [latest],
  );
}
