import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import type { AnswerText } from '../thread/chat-thread';

export type MessageRef = Pick<AnswerText, 'conversationId' | 'messageId'>;

interface Opening {
  conversationId: string;
  /** The commands that the user has sent since the conversation was opened. */
  commandIds: readonly string[];
  /**
   * The streamed text by message ID. A text stays hidden until we know that its message answers one of `commandIds`.
   */
  texts: ReadonlyMap<string, string>;
  wasReset: boolean;
}

/** The streamed text of the answer that the agent is currently writing. */
export interface AnswerPreviewState {
  preview: AnswerText | null;
  /** The answer whose streamed text is hidden, because its beginning may be missing. */
  suppressed: MessageRef | null;
  /**
   * The IDs of answers that aren't shown yet, because their text began to arrive while the conversation was still being
   * opened.
   */
  heldBack: readonly string[];
  /** Set from the opening of a conversation until it is known which answer the agent is writing. */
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

/**
 * Adds a piece of streamed text to the preview of an answer. Until it is known which prompt the text answers, the
 * preview isn't shown.
 */
function addText(state: AnswerPreviewState, answer: AnswerText): AnswerPreviewState {
  const { conversationId, messageId, content } = answer;
  const { preview, opening, heldBack } = state;
  if (!content) return state;
  if (preview && isSame(preview, answer)) {
    return { ...state, preview: { ...preview, content: preview.content + content } };
  }
  if (opening?.conversationId === conversationId) {
    return {
      ...state,
      heldBack: addId(heldBack, messageId),
      opening: collectText(opening, messageId, content),
    };
  }
  // Keep hiding the streamed text of answers whose beginning may have been lost.
  const mustHide = heldBack.includes(messageId) || isSame(state.suppressed, answer);
  return mustHide ? state : { ...state, preview: answer };
}

function collectText(opening: Opening, messageId: string, content: string): Opening {
  const mayShowLater = opening.commandIds.length > 0 && !opening.wasReset;
  if (!mayShowLater) return opening;
  const text = (opening.texts.get(messageId) ?? '') + content;
  return { ...opening, texts: new Map(opening.texts).set(messageId, text) };
}

/**
 * Replaces the streamed text of an answer with a complete version. An answer that was hidden because some of its text
 * was missing can then be shown.
 */
function replaceText(state: AnswerPreviewState, answer: AnswerText): AnswerPreviewState {
  const { preview, suppressed } = state;
  const wasSuppressed = isSame(suppressed, answer);
  const showsOtherAnswer = preview !== null && !isSame(preview, answer);
  return {
    ...state,
    preview: wasSuppressed && showsOtherAnswer ? preview : answer,
    suppressed: wasSuppressed ? null : suppressed,
    heldBack: removeId(state.heldBack, answer.messageId),
  };
}

/** Removes the streamed text of an answer, whether it is shown, hidden, or stored until its conversation has opened. */
function removeText(state: AnswerPreviewState, answer: MessageRef): AnswerPreviewState {
  const { preview, suppressed, heldBack } = state;
  let { opening } = state;
  if (opening?.conversationId === answer.conversationId) {
    const texts = new Map(opening.texts);
    texts.delete(answer.messageId);
    opening = { ...opening, texts };
  }
  return {
    preview: isSame(preview, answer) ? null : preview,
    suppressed: isSame(suppressed, answer) ? null : suppressed,
    heldBack: removeId(heldBack, answer.messageId),
    opening,
  };
}

/** Hides the streamed text after the connection was lost, because some text may be missing. */
function reset(
  state: AnswerPreviewState,
  conversationId: string,
  activeMessageId: string | null,
): AnswerPreviewState {
  const { opening, preview } = state;
  const isShown = preview?.conversationId === conversationId;
  // The answer whose streamed text is hidden from now on, because a part of it may have been lost with the connection.
  let suppressed: MessageRef | null = null;
  if (isShown) suppressed = refOf(preview);
  else if (state.suppressed?.conversationId === conversationId) suppressed = state.suppressed;
  else if (activeMessageId) suppressed = { conversationId, messageId: activeMessageId };
  return {
    ...state,
    preview: isShown ? null : preview,
    suppressed,
    opening:
      opening?.conversationId === conversationId
        ? { ...opening, texts: new Map(), wasReset: true }
        : opening,
  };
}

/**
 * If the agent is already answering a prompt from this page, treats the conversation as fully opened, and shows the
 * text of the answer that has arrived so far.
 */
function openWithOwnAnswer(
  state: AnswerPreviewState,
  opening: Opening,
  active: MessageRef,
): AnswerPreviewState {
  const { conversationId, messageId } = active;
  const heldBack = removeId(state.heldBack, messageId);
  const isShown = isSame(state.preview, active);
  if (opening.wasReset && !isShown) {
    // Hides the answer until its complete text has been received, because the beginning of the streamed text may be
    // missing.
    return { preview: state.preview, suppressed: active, heldBack, opening: null };
  }
  const text = opening.texts.get(messageId);
  const [hiddenMessageId] = heldBack;
  return {
    preview: text && !isShown ? { ...active, content: text } : state.preview,
    suppressed: hiddenMessageId ? { conversationId, messageId: hiddenMessageId } : state.suppressed,
    heldBack,
    opening: null,
  };
}

/**
 * Called for a newly opened conversation, unless the agent is answering a prompt that was sent from this page. Hides
 * the streamed text of the current answer if its beginning may be missing.
 */
function openWithOtherAnswer(
  state: AnswerPreviewState,
  opening: Opening,
  active: MessageRef | null,
): AnswerPreviewState {
  const { heldBack, suppressed } = state;
  const isShown = active !== null && isSame(state.preview, active);
  const isPromptWaiting = opening.commandIds.length > 0;
  const hasStreamedText = opening.texts.size > 0 || opening.wasReset;
  // The streamed text may be the answer to the previous prompt or to the one that the user has just sent. Waits until
  // this is known.
  if (isPromptWaiting && hasStreamedText) {
    if (!active) return state;
    return {
      ...state,
      heldBack: addId(heldBack, active.messageId),
      suppressed: isShown ? suppressed : active,
    };
  }
  const hasTextOfOtherAnswer = heldBack.some((id) => id !== active?.messageId);
  if (hasTextOfOtherAnswer) return state;
  const isComplete = active === null || (isShown && heldBack.length === 0);
  return { ...state, opening: null, suppressed: isComplete ? suppressed : active };
}

/**
 * When a conversation is opened in the middle of an answer, hides the streamed text if its beginning may be missing.
 */
function applyOpeningProjection(
  state: AnswerPreviewState,
  { conversation_id: conversationId, kind, commands, control }: ActorProjection,
): AnswerPreviewState {
  const { opening } = state;
  if (opening?.conversationId !== conversationId) return state;
  const activeId = control.active_command_id;
  const activeRecord = commands.find(({ command }) => command.command_id === activeId);
  const messageId = activeRecord?.assistant_message_id;
  if (activeId && !messageId) return state;

  const active = messageId ? { conversationId, messageId } : null;
  const isOwnPrompt = Boolean(activeId && opening.commandIds.includes(activeId));
  if (isOwnPrompt && active) return openWithOwnAnswer(state, opening, active);
  // Don't decide which answer is being written until a checkpoint has arrived, because only a checkpoint contains all
  // of the conversation's commands.
  return kind === 'checkpoint' ? openWithOtherAnswer(state, opening, active) : state;
}

function addLocalCommand(
  state: AnswerPreviewState,
  conversationId: string,
  commandId: string,
): AnswerPreviewState {
  const { opening } = state;
  if (opening?.conversationId !== conversationId) return state;
  return { ...state, opening: { ...opening, commandIds: [...opening.commandIds, commandId] } };
}

/** Discards the streamed text of an answer once the answer itself has been loaded. */
function settle(state: AnswerPreviewState, message: MessageRef): AnswerPreviewState {
  const { preview, suppressed, heldBack } = state;
  const isKnown =
    isSame(preview, message) || isSame(suppressed, message) || heldBack.includes(message.messageId);
  if (!isKnown) return state;
  return {
    ...state,
    preview: isSame(preview, message) ? null : preview,
    suppressed: isSame(suppressed, message) ? null : suppressed,
    heldBack: removeId(heldBack, message.messageId),
  };
}

/** Returns the state of the streamed text after an event. */
export function updateAnswerPreview(
  state: AnswerPreviewState,
  event: AnswerPreviewEvent,
): AnswerPreviewState {
  switch (event.type) {
    case 'delta':
      return addText(state, event.answer);
    case 'replace':
      return event.answer.content
        ? replaceText(state, event.answer)
        : removeText(state, event.answer);
    case 'reset':
      return reset(state, event.conversationId, event.activeMessageId);
    case 'projection':
      return applyOpeningProjection(state, event.projection);
    case 'local_command':
      return addLocalCommand(state, event.conversationId, event.commandId);
    case 'settled':
      return settle(state, event.message);
    case 'cleared':
      return { ...state, preview: null, suppressed: null, heldBack: [] };
  }
}
