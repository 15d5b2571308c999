/*
 * Chooses the component for a timeline block by its kind and puts it in an error boundary. The
 * context passes through renderTimelineBlock to renderContent, which hands each component only the
 * part it needs.
 */
import type { ReactNode } from 'react';
import type { TimelineBlock } from '../../conversation/rows/timeline-block';
import type { ArtifactMetadata, UserTranscriptRow } from '../../conversation/rows/transcript-row';
import { PromptSentDuringTurn } from '../messages/steering-prompt';
import { RenderErrorBoundary } from '../render-error-boundary';
import {
  ArtifactBlock,
  DiffBlock,
  MarkdownBlock,
  type Retry,
  SummaryBlock,
  UserSteerBlock,
  WireframeArtifactBlock,
} from './timeline-blocks';
import { TraceBlock } from './trace-block';

export interface TurnRenderContext {
  /**
   * Fills in details that an artifact block lacks.
   */
  artifactMetadata: ArtifactMetadata | null;
  /** Repeats the turn's prompt. */
  onRetry?: Retry;
}

export interface BlockRenderContext extends TurnRenderContext {
  /**
   * If present, it is shown in place of the content of a user_steer block.
   */
  prompt?: UserTranscriptRow;
}

function renderContent(
  block: TimelineBlock,
  { artifactMetadata, onRetry, prompt }: BlockRenderContext,
): ReactNode {
  switch (block.kind) {
    case 'assistant_trace':
      return <TraceBlock block={block} />;
    case 'markdown':
      return <MarkdownBlock block={block} onRetry={onRetry} />;
    case 'user_steer':
      return prompt ? <PromptSentDuringTurn prompt={prompt} /> : <UserSteerBlock block={block} />;
    case 'summary':
      return <SummaryBlock block={block} />;
    case 'diff':
      return <DiffBlock block={block} />;
    case 'artifact':
      return <ArtifactBlock block={block} artifactMetadata={artifactMetadata} />;
    case 'wireframe_artifact':
      return <WireframeArtifactBlock block={block} />;
    // Null also keeps the boundary from being created for such a block.
    default:
      return null;
  }
}

/** Renders one block of a turn. Returns null for kinds of blocks that the transcript doesn't show. */
export function renderTimelineBlock(block: TimelineBlock, facts: BlockRenderContext): ReactNode {
  // A component that renders nothing still yields an element here, so its block does get a
  // boundary. The key lets callers put the results in a list.
  const view = renderContent(block, facts);
  return (
    view && (
      <RenderErrorBoundary key={block.block_id} of={block}>
        {view}
      </RenderErrorBoundary>
    )
  );
}
