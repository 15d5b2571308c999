import { useState } from 'react';
import type { PermissionPrompt } from '../../shared/permission-prompt';
import { isRequestFromCollaboratorOrSubagent } from '../conversation/permissions/open-question';

const FIELDS = '.u-chat-input :is(textarea, [contenteditable="true"])';

const hasText = (field: Element): boolean =>
  (field instanceof HTMLTextAreaElement ? field.value : (field.textContent ?? '')).trim() !== '';

const isWriting = (wasFieldKept: boolean): boolean =>
  [...document.querySelectorAll(FIELDS)].some(
    (field) => hasText(field) && (wasFieldKept || field === document.activeElement),
  );

/**
 * Returns whether a permission request replaces the composer. If the user was writing when the request appeared, the
 * composer stays visible, also during further requests that follow immediately.
 */
export function useIsComposerReplacedByPermissionRequest(
  permissionRequest: PermissionPrompt | null,
  conversationId: string | null,
): boolean {
  const requestId = permissionRequest?.requestId ?? null;
  const [asked, setAsked] = useState({ requestId, conversationId, keepsField: false });
  if (asked.requestId !== requestId || asked.conversationId !== conversationId) {
    const isNew = requestId !== null && asked.conversationId === conversationId;
    setAsked({ requestId, conversationId, keepsField: isNew && isWriting(asked.keepsField) });
  }
  return (
    permissionRequest !== null &&
    !isRequestFromCollaboratorOrSubagent(permissionRequest) &&
    !asked.keepsField
  );
}
