/*
 * Renders the document-like blocks of a turn from their `data`. Handlers for opening files,
 * artifacts, wireframes and settings come from useTranscriptActions, while retrying and artifact
 * metadata arrive as props. Summaries, diffs and artifacts can start with a line that names the
 * tool call they came from. Most blocks also pass on their block_id, which ties selected text to
 * its block.
 */
import { CornerDownRight, PanelsTopLeft } from 'lucide-react';
import { getHtmlAttributesForQuotableText } from '../../conversation/pills/selectable-region';
import type { ProducerDisplay, TimelineBlock } from '../../conversation/rows/timeline-block';
import { stripToolActivityMarkup } from '../../conversation/rows/tool-activity-markup';
import type { ArtifactMetadata } from '../../conversation/rows/transcript-row';
import { Badge, Icon } from '../../kit';
import { DiffViewer } from '../files/diff-viewer';
import { InlineFileCard } from '../files/inline-file-card';
import { MarkdownContent } from '../markdown/markdown-content';
import { assistantErrorFromText } from '../messages/assistant-error';
import { AssistantErrorCard } from '../messages/assistant-error-card';
import { useTranscriptActions } from '../messages/transcript-actions';
import { getArtifactDetails } from './resolve-artifact';
import { SummaryCard } from './summary-card';
import { joinWords } from './tool-call-live-label';
import './timeline-blocks.css';

/**
 * Components for the parts of a turn that aren't steps, such as documents and summaries. They render nothing if their
 * data is missing.
 */

interface BlockProps {
  block: TimelineBlock;
}

/**
 * Display names for executors. One that isn't listed is shown as it is.
 */
const AGENTS = new Map([
  ['claude', 'Claude'],
  ['codex', 'Codex'],
]);

interface ProducerLineProps {
  toolCallId?: string;
  producerDisplay?: ProducerDisplay;
}

/** Shows which tool call has created the content below. */
function ProducerLine({ toolCallId = '', producerDisplay }: ProducerLineProps) {
  // Without a verb and a target there is nothing to name, so the line is left out.
  const producer = joinWords(producerDisplay?.verb, producerDisplay?.target);
  return producer ? (
    <p className="timeline-block__producer" data-tool-call-id={toolCallId}>
      From {producer}
    </p>
  ) : null;
}

/**
 * Shows the agent's text, or an error card if the text can be read as an error. Any text before
 * the error is kept and shown above the card. Only the normal branch can be growing, which it is
 * while the block is running.
 */
export function MarkdownBlock({ block, onRetry }: BlockProps & { onRetry?: Retry }) {
  const { onOpenDocument, onOpenFile, projectPath, fileExists, onOpenSettings } =
    useTranscriptActions();
  // Removing the markup before the check means that a block with nothing but such markup renders
  // nothing.
  const text = stripToolActivityMarkup(block.data?.content ?? '');
  if (!text) return null;
  // Shared by both branches, so that links work the same in an error's preamble as in ordinary
  // text.
  const links = { onOpenDocument, onOpenFile, projectPath, fileExists };
  const error = assistantErrorFromText(text);
  return (
    <div
      className="timeline-block"
      {...getHtmlAttributesForQuotableText(block.block_id, 'assistant_markdown')}
    >
      {error ? (
        <>
          {error.preamble && <MarkdownContent content={error.preamble} {...links} />}
          <AssistantErrorCard parsed={error} onOpenSettings={onOpenSettings} onRetry={onRetry} />
        </>
      ) : (
        <MarkdownContent content={text} isGrowing={block.status === 'running'} {...links} />
      )}
    </div>
  );
}

/**
 * The result is typed as unknown, so functions that resolve to any value can be passed.
 */
export type Retry = () => Promise<unknown>;

/** Shows a prompt that the user sent during the turn. */
export function UserSteerBlock({ block }: BlockProps) {
  // Used as it is, without the markup removal that the agent's texts go through.
  const content = block.data?.content;
  if (!content) return null;
  return (
    <div
      className="chat-user-message chat-user-message--timeline"
      {...getHtmlAttributesForQuotableText(block.block_id, 'user_message')}
    >
      <span className="trace-row__node">
        <Icon icon={CornerDownRight} />
      </span>
      <MarkdownContent content={content} isTyped />
    </div>
  );
}

/**
 * The label is the block's own if it has one, otherwise "Outcome" for the final scope and
 * "Summary" for other scopes. A running block keeps the card active, and thus expanded.
 */
export function SummaryBlock({ block }: BlockProps) {
  const { data, scope, status } = block;
  const text = stripToolActivityMarkup(data?.content ?? '');
  if (!text) return null;
  return (
    <div {...getHtmlAttributesForQuotableText(block.block_id, 'assistant_summary')}>
      <ProducerLine toolCallId={data?.tool_call_id} producerDisplay={data?.producer_display} />
      <SummaryCard
        content={text}
        label={data?.label || (scope === 'final' ? 'Outcome' : 'Summary')}
        isActive={status === 'running'}
      />
    </div>
  );
}

export function DiffBlock({ block }: BlockProps) {
  // The empty object lets a block without data be destructured; file_diffs then defaults to an
  // empty list and the next line returns null.
  const { file_diffs = [], undo_manifest = [], executor, ...data } = block.data ?? {};
  // Comes before the producer line, so that no heading appears without a diff below it.
  if (file_diffs.length === 0) return null;
  return (
    <>
      <ProducerLine toolCallId={data.tool_call_id} producerDisplay={data.producer_display} />
      {executor && (
        <p className="timeline-block__producer">Created by {AGENTS.get(executor) ?? executor}</p>
      )}
      <DiffViewer
        fileDiffs={file_diffs}
        undoManifest={undo_manifest}
        selectionBlockIdPrefix={block.block_id}
      />
    </>
  );
}

interface ArtifactBlockProps extends BlockProps {
  artifactMetadata: ArtifactMetadata | null;
}

/**
 * The card can be opened only if there is both a path and a handler; otherwise it receives
 * undefined instead of a function that does nothing.
 */
export function ArtifactBlock({ block, artifactMetadata }: ArtifactBlockProps) {
  const { onOpenArtifact, onOpenArtifactWith } = useTranscriptActions();
  const { data } = block;
  if (!data) return null;
  // The card and the handlers use the same merged details. If the data names "a.md" and the
  // metadata "b.md", the metadata is ignored, and a size missing from the data stays undefined.
  const { path, options } = getArtifactDetails(data, artifactMetadata);
  return (
    <>
      <ProducerLine toolCallId={data.tool_call_id} producerDisplay={data.producer_display} />
      <InlineFileCard
        artifactType={data.document_kind || 'document'}
        path={path}
        title={data.title || 'Document'}
        mimeType={options.mimeType}
        size={options.size}
        selectionBlockId={block.block_id}
        onOpen={path && onOpenArtifact ? () => onOpenArtifact(path, options) : undefined}
        onOpenWith={
          path && onOpenArtifactWith ? () => onOpenArtifactWith(path, options) : undefined
        }
      />
    </>
  );
}

/**
 * The whole card is one button, so "Open preview" is a span styled as a button, since HTML forbids
 * a button within a button. Without a handler the card is still shown, but disabled.
 */
export function WireframeArtifactBlock({ block }: BlockProps) {
  const { onOpenWireframe } = useTranscriptActions();
  // This is the wireframe's description, not a React ref. The handler receives the whole object.
  const ref = block.data?.ref;
  if (!ref) return null;
  const { title, summary_text, path, revision } = ref;
  return (
    <button
      type="button"
      className="file-card wireframe-card"
      disabled={!onOpenWireframe}
      onClick={() => onOpenWireframe?.(ref)}
    >
      <span className="trace-row__node">
        <Icon icon={PanelsTopLeft} />
      </span>
      <span className="file-card__text">
        <span className="file-card__name">
          {title || 'Wireframe'}
          <Badge>{block.status === 'running' ? 'Creating' : 'Wireframe'}</Badge>
        </span>
        {summary_text && (
          <span className="file-card__meta wireframe-card__summary">{summary_text}</span>
        )}
        <span className="file-card__meta">
          {path} · revision {revision}
        </span>
      </span>
      <span className="button" data-variant="outline" data-size="sm">
        Open preview
      </span>
    </button>
  );
}
