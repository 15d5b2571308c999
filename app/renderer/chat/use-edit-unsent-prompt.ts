/*
 * Puts a prompt back into the composer in steps: the command is dismissed, then its text, quotes
 * and files are restored. Text and quotes go in synchronously, before the files are awaited, so a
 * failed load costs the user only the files. Quotes and files that the composer already holds are
 * kept and not added twice.
 */
import { useCallback } from 'react';
import { loadQueuedAttachments } from '../attachments/load-queued-attachments';
import type { ChatController } from '../conversation/chat-controller';
import type { ContextPill } from '../conversation/pills/context-pill';
import { parseContextPills } from '../conversation/pills/parse-context-pills';
import { useLatest } from '../kit/use-latest';
import type { ChatSession } from './use-chat-session';

interface EditInputs
  extends Pick<ChatController, 'dismissPrompt'>,
    Pick<ChatSession, 'parts' | 'showError'> {
  focusComposer(): void;
}

const FILES_MISSING = 'The files of this message could not be restored. Attach them again.';

/** Takes a prompt that did not arrive into the composer again, with its quotes and files. */
export function useEditUnsentPrompt(inputs: EditInputs): (commandId: string) => Promise<void> {
  const latest = useLatest(inputs);
  return useCallback(
    async (commandId) => {
      const { parts, dismissPrompt, focusComposer, showError } = latest();
      const { draft, pills, attachments } = parts;
      const command = dismissPrompt(commandId);
      // Without a dismissed command there is nothing to restore, so the composer stays untouched.
      if (!command) return;
      const { conversation_id, content, metadata } = command;
      draft.restoreDraft(null, content);
      focusComposer();
      // Restored quotes go before the held ones, and a quote with the same id is taken from the
      // composer. With own quotes q1 and q2 and held quotes q2 and q3, the result is q1, q2, q3.
      pills.setContextPills((held) => {
        const isHeld = ({ id }: ContextPill) => held.some((pill) => pill.id === id);
        const own = parseContextPills(metadata.context_pills) ?? [];
        return [...own.filter((pill) => !isHeld(pill)), ...held];
      });
      const held = attachments.attachments.map(({ attachment_id }) => attachment_id);
      // The names are compared with attachment ids. With `a` and `b` in the metadata and `a` held,
      // only `b` is loaded.
      const missing = metadata.attachment_filenames?.filter((id) => !held.includes(id)) ?? [];
      try {
        const files = await loadQueuedAttachments(conversation_id, missing);
        attachments.restoreQueued(conversation_id, files);
      } catch {
        // An error thrown by `restoreQueued` ends here, too, so the returned promise doesn't
        // reject because of the files.
        showError(FILES_MISSING);
      }
    },
    [latest],
  );
}
