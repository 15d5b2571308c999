import { useEffect, useRef } from 'react';
import type { ConversationRuntimeAccess } from '../conversation/runtime/chat-runtime-access';
import type { ChatThread } from '../conversation/thread/chat-thread';
import { findPreviewStartCall } from './turn-rows';

/**
 * Refreshes the preview of a chat in the cloud after its agent has started the project's app, because there is no event
 * for that.
 */
export function useRefreshCloudPreviewAfterAppStart(
  { messages, activeAssistantMessageId }: Pick<ChatThread, 'messages' | 'activeAssistantMessageId'>,
  { usesCloudRuntime, runtimeHandoff }: ConversationRuntimeAccess,
): void {
  const refreshPreview = usesCloudRuntime ? runtimeHandoff.refreshPreview : undefined;
  const lastMessageId = useRef<string | null>(null);
  const lastStartCallId = useRef<string | null>(null);
  useEffect(() => {
    // Keeps the ID of the last answer after its turn has ended, because the last update of the answer may arrive later.
    lastMessageId.current = activeAssistantMessageId ?? lastMessageId.current;
    if (!refreshPreview || !lastMessageId.current) return;
    const answer = messages.find(
      (row) => row.type === 'ai' && row.messageId === lastMessageId.current,
    );
    const startCallId = findPreviewStartCall(answer)?.tool_call_id;
    if (!startCallId || startCallId === lastStartCallId.current) return;
    lastStartCallId.current = startCallId;
    void refreshPreview();
  }, [refreshPreview, messages, activeAssistantMessageId]);
}
