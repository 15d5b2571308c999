import type { ReactNode } from 'react';
import type { TimelineBlock } from '../../conversation/rows/timeline-block';
import type { ArtifactMetadata } from '../../conversation/rows/transcript-row';
import { DrawingBoundary } from '../drawing-boundary';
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

export interface TurnFacts {
  artifactMetadata: ArtifactMetadata | null;
  /** Asks the turn's prompt once more. */
  onRetry?: Retry;
}

function viewOf(block: TimelineBlock, { artifactMetadata, onRetry }: TurnFacts): ReactNode {
  switch (block.kind) {
    case 'assistant_trace':
      return <TraceBlock block={block} />;
    case 'markdown':
      return <MarkdownBlock block={block} onRetry={onRetry} />;
    case 'user_steer':
      return <UserSteerBlock block={block} />;
    case 'summary':
      return <SummaryBlock block={block} />;
    case 'diff':
      return <DiffBlock block={block} />;
    case 'artifact':
      return <ArtifactBlock block={block} artifactMetadata={artifactMetadata} />;
    case 'wireframe_artifact':
      return <WireframeArtifactBlock block={block} />;
    default:
      return null;
  }
}

/** One block of a turn's work; nothing for a kind that the transcript does not show. */
export function renderTimelineBlock(block: TimelineBlock, facts: TurnFacts): ReactNode {
  const view = viewOf(block, facts);
  return (
    view && (
      <DrawingBoundary key={block.block_id} of={block}>
        {view}
      </DrawingBoundary>
    )
  );
}
