import { useState } from 'react';
import type { PermissionPrompt } from '../../shared/permission-prompt';
import { isRequestFromCollaboratorOrSubagent } from '../conversation/permissions/open-question';

const FIELDS = '.u-chat-input :is(textarea, [contenteditable="true"])';

const hasText = (field: Element): boolean =>
  (field instanceof HTMLTextAreaElement ? field.value : (field.textContent ?? '')).trim() !== '';

/**
 * Returns whether the user is writing a prompt. The composer must contain text and have the focus. Text is enough if
 * the composer stayed visible during a permission request immediately before this one.
 */
const isWriting = (wasComposerKept: boolean): boolean =>
  [...document.querySelectorAll(FIELDS)].some(
    (field) => hasText(field) && (wasComposerKept || field === document.activeElement),
  );

/**
 * Returns whether a permission request replaces the composer. It doesn't if the user was writing when the request
 * appeared. The composer then also stays visible for requests that follow immediately.
 */
export function useIsComposerReplacedByPermissionRequest(
  permissionRequest: PermissionPrompt | null,
  conversationId: string | null,
): boolean {
  const requestId = permissionRequest?.requestId ?? null;
  const [lastRequest, setLastRequest] = useState({
    requestId,
    conversationId,
    keepsComposer: false,
  });
  if (lastRequest.requestId !== requestId || lastRequest.conversationId !== conversationId) {
    const isNew = requestId !== null && lastRequest.conversationId === conversationId;
    setLastRequest({
      requestId,
      conversationId,
      keepsComposer: isNew && isWriting(lastRequest.keepsComposer),
    });
  }
  return (
    permissionRequest !== null &&
    !isRequestFromCollaboratorOrSubagent(permissionRequest) &&
    !lastRequest.keepsComposer
  );
}
