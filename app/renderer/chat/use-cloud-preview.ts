import { useEffect, useRef } from 'react';
import type { ConversationRuntimeAccess } from '../conversation/runtime/chat-runtime-access';
import type { ChatThread } from '../conversation/thread/chat-thread';
import { previewRunOf } from './turn-rows';

/**
 * Looks for the preview of a chat in the cloud each time that its agent has started the project's app, because nothing
 * else reports that. Returns a function that looks again, or undefined for chats on a computer.
 */
export function useCloudPreview(
  { messages, activeAssistantMessageId }: Pick<ChatThread, 'messages' | 'activeAssistantMessageId'>,
  { usesCloudRuntime, runtimeHandoff }: ConversationRuntimeAccess,
): (() => Promise<string | null>) | undefined {
  const find = usesCloudRuntime ? runtimeHandoff.refreshPreview : undefined;
  const followedId = useRef<string | null>(null);
  const foundRun = useRef<string | null>(null);
  useEffect(() => {
    // The last update of a turn may arrive when the turn is no longer the active one.
    followedId.current = activeAssistantMessageId ?? followedId.current;
    if (!find || !followedId.current) return;
    const answer = messages.find(
      (row) => row.type === 'ai' && row.messageId === followedId.current,
    );
    const run = previewRunOf(answer)?.tool_call_id ?? null;
    if (!run || run === foundRun.current) return;
    foundRun.current = run;
    void find();
  }, [find, messages, activeAssistantMessageId]);
  return find;
}
