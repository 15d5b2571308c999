import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { AnswerText } from '../thread/chat-thread';

export type MessageRef = Pick<AnswerText, 'conversationId' | 'messageId'>;

/**
 * What is known while a conversation is being opened. Until its first projection arrives, it is unknown which prompt
 * the streamed text answers.
 */
interface Opening {
  conversationId: string;
  /** The commands that the user has sent since the conversation was opened. */
  commandIds: readonly string[];
  /** The streamed text by message ID. It is shown later if the message answers one of `commandIds`. */
  texts: ReadonlyMap<string, string>;
  wasReset: boolean;
}

/**
 * The streamed text of the current answer, which arrives earlier than the same text in the projection. It isn't shown
 * if its beginning is missing, because the chat was opened after the answer had begun.
 */
export interface AnswerPreviewState {
  preview: AnswerText | null;
  /** An answer that isn't shown because some of its text is missing. */
  suppressed: MessageRef | null;
  /** The IDs of messages whose streamed text must not be shown. */
  heldBack: readonly string[];
  opening: Opening | null;
}

export type AnswerPreviewEvent =
  | { type: 'delta' | 'replace'; answer: AnswerText }
  | { type: 'reset'; conversationId: string; activeMessageId: string | null }
  | { type: 'projection'; projection: ActorProjection }
  | { type: 'local_command'; conversationId: string; commandId: string }
  | { type: 'settled'; message: MessageRef }
  | { type: 'cleared' };

export const createAnswerPreviewState = (conversationId: string | null): AnswerPreviewState => ({
  preview: null,
  suppressed: null,
  heldBack: [],
  opening: conversationId
    ? { conversationId, commandIds: [], texts: new Map(), wasReset: false }
    : null,
});

const isSame = (a: MessageRef | null, b: MessageRef) =>
  a?.conversationId === b.conversationId && a.messageId === b.messageId;
const refOf = ({ conversationId, messageId }: MessageRef): MessageRef => ({
  conversationId,
  messageId,
});
const addId = (ids: readonly string[], id: string) => (ids.includes(id) ? ids : [...ids, id]);
const removeId = (ids: readonly string[], id: string) =>
  ids.includes(id) ? ids.filter((held) => held !== id) : ids;

function addText(state: AnswerPreviewState, answer: AnswerText): AnswerPreviewState {
  const { conversationId, messageId, content } = answer;
  const { preview, opening, heldBack } = state;
  if (!content) return state;
  if (preview && isSame(preview, answer)) {
    return { ...state, preview: { ...preview, content: preview.content + content } };
  }
  if (opening?.conversationId === conversationId) {
    const mayShow = opening.commandIds.length > 0 && !opening.wasReset;
    const text = (opening.texts.get(messageId) ?? '') + content;
    return {
      ...state,
      heldBack: addId(heldBack, messageId),
      opening: mayShow
        ? { ...opening, texts: new Map(opening.texts).set(messageId, text) }
        : opening,
    };
  }
  return heldBack.includes(messageId) || isSame(state.suppressed, answer)
    ? state
    : { ...state, preview: answer };
}

function replaceText(state: AnswerPreviewState, answer: AnswerText): AnswerPreviewState {
  const { preview, suppressed } = state;
  const heldBack = removeId(state.heldBack, answer.messageId);
  const wasSuppressed = isSame(suppressed, answer);
  const isShown = isSame(preview, answer);
  if (answer.content) {
    return {
      ...state,
      heldBack,
      preview: wasSuppressed && preview && !isShown ? preview : answer,
      suppressed: wasSuppressed ? null : suppressed,
    };
  }
  const { opening } = state;
  const texts = new Map(opening?.texts);
  texts.delete(answer.messageId);
  return {
    preview: isShown ? null : preview,
    suppressed: wasSuppressed ? null : suppressed,
    heldBack,
    opening: opening?.conversationId === answer.conversationId ? { ...opening, texts } : opening,
  };
}

/** Hides the streamed text after the connection was lost, because some text may be missing. */
function reset(
  state: AnswerPreviewState,
  conversationId: string,
  activeMessageId: string | null,
): AnswerPreviewState {
  const { opening, preview, suppressed } = state;
  const isOf = (message: MessageRef | null) => message?.conversationId === conversationId;
  const active = activeMessageId ? { conversationId, messageId: activeMessageId } : null;
  return {
    ...state,
    preview: isOf(preview) ? null : preview,
    suppressed: preview && isOf(preview) ? refOf(preview) : isOf(suppressed) ? suppressed : active,
    opening:
      opening?.conversationId === conversationId
        ? { ...opening, texts: new Map(), wasReset: true }
        : opening,
  };
}

function applyOpeningProjection(
  state: AnswerPreviewState,
  { conversation_id: conversationId, kind, commands, control }: ActorProjection,
): AnswerPreviewState {
  const { opening, preview, heldBack } = state;
  if (opening?.conversationId !== conversationId) return state;
  const activeId = control.active_command_id;
  const record = commands.find(({ command }) => command.command_id === activeId);
  const isOurs = Boolean(activeId && opening.commandIds.includes(activeId) && record);
  const messageId = record?.assistant_message_id || null;
  if ((kind !== 'checkpoint' && !isOurs) || (activeId && !messageId)) return state;

  const active = messageId ? { conversationId, messageId } : null;
  const isPreview = active !== null && isSame(preview, active);
  const hasText = opening.texts.size > 0 || opening.wasReset;
  if (!isOurs && opening.commandIds.length > 0 && hasText) {
    // Ignores the streamed text. It belongs to an earlier turn, because the user's prompt is still waiting.
    if (!active) return state;
    return {
      ...state,
      heldBack: addId(heldBack, active.messageId),
      suppressed: isPreview ? state.suppressed : active,
    };
  }
  if (!isOurs && heldBack.some((id) => id !== messageId)) return state;

  const opened = {
    ...state,
    opening: null,
    heldBack: isOurs && active ? removeId(heldBack, active.messageId) : heldBack,
  };
  if (!active) return opened;
  const [next] = opened.heldBack;
  const text = isOurs && !opening.wasReset ? opening.texts.get(active.messageId) : undefined;
  const isWhole = isPreview || (isOurs && !opening.wasReset);
  return {
    ...opened,
    preview: !isPreview && text ? { ...active, content: text } : preview,
    suppressed: isWhole ? (next ? { conversationId, messageId: next } : state.suppressed) : active,
  };
}

export function updateAnswerPreview(
  state: AnswerPreviewState,
  event: AnswerPreviewEvent,
): AnswerPreviewState {
  switch (event.type) {
    case 'delta':
      return addText(state, event.answer);
    case 'replace':
      return replaceText(state, event.answer);
    case 'reset':
      return reset(state, event.conversationId, event.activeMessageId);
    case 'projection':
      return applyOpeningProjection(state, event.projection);
    case 'local_command': {
      const { opening } = state;
      return opening?.conversationId === event.conversationId
        ? {
            ...state,
            opening: { ...opening, commandIds: [...opening.commandIds, event.commandId] },
          }
        : state;
    }
    case 'settled': {
      const { preview, suppressed, heldBack } = state;
      const next = {
        preview: isSame(preview, event.message) ? null : preview,
        suppressed: isSame(suppressed, event.message) ? null : suppressed,
        heldBack: removeId(heldBack, event.message.messageId),
      };
      return next.preview === preview &&
        next.suppressed === suppressed &&
        next.heldBack === heldBack
        ? state
        : { ...state, ...next };
    }
    case 'cleared':
      return { ...state, preview: null, suppressed: null, heldBack: [] };
  }
}
