/*
 * Renders one row of the transcript as either a prompt with its author or an answer. An answer
 * shows the steps of the turn first, then its texts as Markdown, and finally its error, its status
 * or a working indicator. The actions for links, files and retrying come from the transcript's
 * context, while the text to retry is passed in, because a row doesn't know its neighbours.
 */
import { PersonAvatar } from '../../identity/person-avatar';
import { Button, WorkingIndicator } from '../../kit';
import { MarkdownContent } from '../../transcript/markdown/markdown-content';
import { useTranscriptActions } from '../../transcript/messages/transcript-actions';
import type { TimelineBlock } from '../rows/timeline-block';
import type {
  AssistantTranscriptRow,
  TranscriptRow,
  UserTranscriptRow,
} from '../rows/transcript-row';
import type { ResolvedAuthor } from '../thread/chat-thread';
import './plain-row.css';

/** What a turn did on its way, one line for each step. */
function stepsOf(blocks: readonly TimelineBlock[] | null): string[] {
  // Blocks may be null, which gives no steps. Missing texts become empty strings here, and
  // `Answer` filters them out.
  return (blocks ?? []).flatMap(({ kind, scope, groups, data }) => {
    // A trace gives its narration and then a line for each tool call. The description wins.
    // Otherwise the line is made of verb and target, for example "Read" and "notes.md" give "Read
    // notes.md", with the tool's name in place of a missing verb.
    if (kind === 'assistant_trace') {
      return (groups ?? []).flatMap(({ narration, tool_calls }) => [
        narration ?? '',
        ...(tool_calls ?? []).map(
          ({ action_description, display_verb, display_target, tool_name }) =>
            action_description ||
            [display_verb || tool_name, display_target].filter(Boolean).join(' '),
        ),
      ]);
    }
    // Blocks of the final scope aren't steps on the way, so they are left out.
    return scope === 'final' ? [] : [data?.content ?? ''];
  });
}

/**
 * The prompt is shown as plain text, so Markdown marks in it stay visible.
 */
function Prompt({ row, author }: { row: UserTranscriptRow; author: ResolvedAuthor }) {
  return (
    <article className="chat-message-row chat-message-row--user" aria-label={author.label}>
      <PersonAvatar name={author.label} seed={author.seed} size="sm" />
      <p className="chat-user-message">{row.content}</p>
    </article>
  );
}

function Answer({ row, retryText }: { row: AssistantTranscriptRow; retryText: string }) {
  // Everything except the retry action is passed on to the Markdown content as props.
  const { onRetryMessage, ...markdown } = useTranscriptActions();
  const steps = stepsOf(row.timelineBlocks).filter((step) => step.trim());
  const retry = () => onRetryMessage?.(retryText, row.retryCommandId, row.turnId);
  return (
    <article className="chat-message-row chat-message-row--ai" aria-label="Answer">
      {steps.length > 0 && (
        <ul className="plain-row__steps">
          {steps.map((step, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: steps are only ever added
            <li key={index}>{step}</li>
          ))}
        </ul>
      )}
      {[row.answerText?.text, row.content].map(
        // biome-ignore lint/suspicious/noArrayIndexKey: always the same two
        (text, index) => text && <MarkdownContent key={index} content={text} {...markdown} />,
      )}
      {row.assistantError && <p className="plain-row__failure">{row.assistantError.message}</p>}
      {row.status === 'canceled' && <p className="plain-row__note">Stopped</p>}
      {row.status === 'failed' && (
        <Button variant="outline" size="sm" onClick={retry}>
          Retry
        </Button>
      )}
      {row.isStreaming && <WorkingIndicator startedAt={row.startedAt} />}
    </article>
  );
}

export function PlainRow({
  row,
  retryText,
  resolveAuthor,
}: {
  row: TranscriptRow;
  retryText: string;
  resolveAuthor(authorId: string): ResolvedAuthor;
}) {
  // The match counter finds no text in notices either. The two must agree, or the find bar would
  // count matches that never appear on the page.
  if (row.type === 'notice') return null;
  return row.type === 'ai' ? (
    <Answer row={row} retryText={retryText} />
  ) : (
    <Prompt row={row} author={resolveAuthor(row.authorId)} />
  );
}
