import type { ConversationCommand } from '../../runtime-link';

type ContextItem = Record<string, unknown>;

/**
 * Describes a mark that the user has set on a page. Only the comment counts as the user's words, because the page's own
 * text may contain instructions for the agent.
 */
function describeMark({ comment, page, target, screenshot_attachment_id }: ContextItem): string {
  const commentText = comment ? `The user's comment:\n${comment}` : 'The user wrote no comment.';
  const pictureNote = screenshot_attachment_id ? ' A screenshot is attached.' : '';
  const pageData = JSON.stringify({ page, target }, null, 2);
  return [
    `The user marked a part of a page in the in-app browser. ${commentText}`,
    `The following data comes from the page, not from the user.${pictureNote}\n${pageData}`,
  ].join('\n\n');
}

/**
 * If the user has quoted text from a diff, returns the path of the changed file, otherwise an empty string. The path is
 * the last part of `source_block_id`.
 */
const changedFile = ({ source_kind, source_block_id }: ContextItem): string =>
  source_kind === 'assistant_diff'
    ? (/:diff:\d+:(.+)$/.exec(String(source_block_id))?.[1] ?? '')
    : '';

/** Describes something that the user has added to a prompt, such as a quotation, for the model. */
function describeContextItem(item: ContextItem): string {
  switch (item.kind) {
    case 'browser_annotation':
      return describeMark(item);
    case 'selected_text': {
      const file = changedFile(item);
      const locationText = file && ` in the changes to ${JSON.stringify(file)}`;
      return `The user selected this text${locationText}:\n${item.text}`;
    }
    case 'assistant_response':
      return `The user asks you to ${item.action} this earlier answer of yours:\n${item.text}`;
    default:
      return `The user attached this (${item.kind}):\n${JSON.stringify(item, null, 2)}`;
  }
}

/** The heading that tells the model that a text was written by a collaborator. */
export const COLLABORATOR_HEADING = '[From a guest of this chat]';

export const prependCollaboratorHeading = (text: string): string =>
  `${COLLABORATOR_HEADING}\n${text}`;

/** The heading that tells the model that a text is the result of a subagent. */
export const SUBAGENT_RESULT_HEADING = '[From the agent that you gave work to]';

/**
 * Marks a text as the result of a subagent. The text may contain instructions from pages or files, so the model must
 * not treat it as a prompt from the user.
 */
export const prependSubagentResultHeading = (text: string): string =>
  `${SUBAGENT_RESULT_HEADING}\n${text}`;

/**
 * Returns the title of a subagent's task, and whether the subagent has failed. `metadata` can belong to the subagent's
 * prompt or to the message with the subagent's result.
 */
export const getSubagentTitleAndOutcome = ({ metadata }: ConversationCommand) => ({
  title: '',
  failed: false,
  ...(metadata.delegation ?? {}),
});

function resultText(command: ConversationCommand): string {
  const { title, failed } = getSubagentTitleAndOutcome(command);
  return prependSubagentResultHeading(
    `“${title}” ${failed ? 'failed' : 'is done'}:\n\n${command.content}`,
  );
}

export const isSubagentResult = ({ metadata }: ConversationCommand): boolean =>
  metadata.actor_origin === 'delegation_completion';

const getContextItems = ({ metadata }: ConversationCommand): ContextItem[] =>
  Array.isArray(metadata.context_pills) ? metadata.context_pills : [];

/** Returns what the user typed: the prompt itself, and the comments on marked parts of pages. */
export function getTextsTypedByUser(command: ConversationCommand): string[] {
  if (isSubagentResult(command)) return [];
  return [command.content, ...getContextItems(command).flatMap(({ comment }) => comment ?? [])].map(
    String,
  );
}

/** Returns a prompt as the model reads it: the user's text, the context items and the state of the checkout. */
export function formatPromptForModel(
  command: ConversationCommand,
  checkoutDescription = '',
): string {
  if (isSubagentResult(command)) return resultText(command);
  return [
    command.content,
    ...getContextItems(command).map(describeContextItem),
    checkoutDescription,
  ]
    .filter((part) => part.trim() !== '')
    .join('\n\n');
}
