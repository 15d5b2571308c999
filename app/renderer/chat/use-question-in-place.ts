import { useState } from 'react';
import type { PermissionPrompt } from '../../shared/permission-prompt';
import { leavesComposer } from '../conversation/permissions/open-question';

const FIELDS = '.u-chat-input :is(textarea, [contenteditable="true"])';

const hasWords = (field: Element): boolean =>
  (field instanceof HTMLTextAreaElement ? field.value : (field.textContent ?? '')).trim() !== '';

const isWriting = (hasKeptField: boolean): boolean =>
  [...document.querySelectorAll(FIELDS)].some(
    (field) => hasWords(field) && (hasKeptField || field === document.activeElement),
  );

/**
 * Whether an agent's question stands in the composer's place. Who is writing as it comes keeps the field, also
 * while the next question follows at once.
 */
export function useQuestionInPlace(
  question: PermissionPrompt | null,
  conversationId: string | null,
): boolean {
  const requestId = question?.requestId ?? null;
  const [asked, setAsked] = useState({ requestId, conversationId, keepsField: false });
  if (asked.requestId !== requestId || asked.conversationId !== conversationId) {
    const comes = requestId !== null && asked.conversationId === conversationId;
    setAsked({ requestId, conversationId, keepsField: comes && isWriting(asked.keepsField) });
  }
  return question !== null && !leavesComposer(question) && !asked.keepsField;
}
