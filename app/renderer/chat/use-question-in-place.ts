import { useState } from 'react';
import type { PermissionPrompt } from '../../shared/permission-prompt';
import { leavesComposer } from '../conversation/permissions/open-question';

const FIELDS = '.u-chat-input :is(textarea, [contenteditable="true"])';

const hasText = (field: Element): boolean =>
  (field instanceof HTMLTextAreaElement ? field.value : (field.textContent ?? '')).trim() !== '';

const isWriting = (wasFieldKept: boolean): boolean =>
  [...document.querySelectorAll(FIELDS)].some(
    (field) => hasText(field) && (wasFieldKept || field === document.activeElement),
  );

/**
 * Returns whether an agent's question replaces the composer. The composer stays if the user is writing when the
 * question appears, and also if the next question follows immediately.
 */
export function useQuestionInPlace(
  question: PermissionPrompt | null,
  conversationId: string | null,
): boolean {
  const requestId = question?.requestId ?? null;
  const [asked, setAsked] = useState({ requestId, conversationId, keepsField: false });
  if (asked.requestId !== requestId || asked.conversationId !== conversationId) {
    const isNew = requestId !== null && asked.conversationId === conversationId;
    setAsked({ requestId, conversationId, keepsField: isNew && isWriting(asked.keepsField) });
  }
  return question !== null && !leavesComposer(question) && !asked.keepsField;
}
