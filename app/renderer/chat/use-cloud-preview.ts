import { useEffect, useRef } from 'react';
import type { ConversationRuntimeAccess } from '../conversation/runtime/chat-runtime-access';
import type { ChatThread } from '../conversation/thread/chat-thread';
import { findPreviewStartCall } from './turn-rows';

/**
 * Refreshes the preview of a chat in the cloud after its agent has started the project's app, because there is no event
 * for that. Returns a function that refreshes the preview again, or undefined if the chat isn't in the cloud.
 */
export function useCloudPreviewRefresh(
  { messages, activeAssistantMessageId }: Pick<ChatThread, 'messages' | 'activeAssistantMessageId'>,
  { usesCloudRuntime, runtimeHandoff }: ConversationRuntimeAccess,
): (() => Promise<string | null>) | undefined {
  const find = usesCloudRuntime ? runtimeHandoff.refreshPreview : undefined;
  const followedId = useRef<string | null>(null);
  const foundRun = useRef<string | null>(null);
  useEffect(() => {
    // Keeps the ID after the turn has ended, because the turn's last update may arrive later.
    followedId.current = activeAssistantMessageId ?? followedId.current;
    if (!find || !followedId.current) return;
    const answer = messages.find(
      (row) => row.type === 'ai' && row.messageId === followedId.current,
    );
    const run = findPreviewStartCall(answer)?.tool_call_id ?? null;
    if (!run || run === foundRun.current) return;
    foundRun.current = run;
    void find();
  }, [find, messages, activeAssistantMessageId]);
  return find;
}
