import { useContext, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import type { PermissionPrompt } from '../../shared/permission-prompt';
import { isRequestFromCollaboratorOrSubagent } from '../conversation/permissions/open-question';
import { TypeAheadContext } from '../kit/early-input';

const FIELDS = '.u-chat-input :is(textarea, [contenteditable="true"])';

const hasText = (field: Element): boolean =>
  (field instanceof HTMLTextAreaElement ? field.value : (field.textContent ?? '')).trim() !== '';

/**
 * Returns whether the user is writing a prompt: the composer must contain text and have the focus. If the composer
 * stayed visible during the previous permission request, it doesn't need the focus.
 */
const isWriting = (wasComposerKept: boolean): boolean =>
  [...document.querySelectorAll(FIELDS)].some(
    (field) => hasText(field) && (wasComposerKept || field === document.activeElement),
  );

/**
 * Returns whether a permission request replaces the composer. If the user was writing when a request appeared, the
 * composer stays visible for this request and for those that follow immediately. If the user begins to write later, the
 * composer appears again below the request.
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
  const isReplaced =
    permissionRequest !== null &&
    !isRequestFromCollaboratorOrSubagent(permissionRequest) &&
    !lastRequest.keepsComposer;

  const { onTypingWithoutField } = useContext(TypeAheadContext);
  useLayoutEffect(() => {
    if (!isReplaced) return;
    return onTypingWithoutField(() =>
      // Renders synchronously, because the text field must exist before the browser enters the letter.
      flushSync(() => setLastRequest((last) => ({ ...last, keepsComposer: true }))),
    );
  }, [isReplaced, onTypingWithoutField]);
  return isReplaced;
}
