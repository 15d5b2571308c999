import type { ReactNode } from 'react';
import type { TimelineBlock } from '../../conversation/rows/timeline-block';
import type { ArtifactMetadata, UserTranscriptRow } from '../../conversation/rows/transcript-row';
import { DrawingBoundary } from '../drawing-boundary';
import { SteeringPrompt } from '../messages/steering-prompt';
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

export interface BlockFacts extends TurnFacts {
  /** What the block says, where the chat has it as a prompt. */
  prompt?: UserTranscriptRow;
}

function viewOf(
  block: TimelineBlock,
  { artifactMetadata, onRetry, prompt }: BlockFacts,
): ReactNode {
  switch (block.kind) {
    case 'assistant_trace':
      return <TraceBlock block={block} />;
    case 'markdown':
      return <MarkdownBlock block={block} onRetry={onRetry} />;
    case 'user_steer':
      return prompt ? <SteeringPrompt prompt={prompt} /> : <UserSteerBlock block={block} />;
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
export function renderTimelineBlock(block: TimelineBlock, facts: BlockFacts): ReactNode {
  const view = viewOf(block, facts);
  return (
    view && (
      <DrawingBoundary key={block.block_id} of={block}>
        {view}
      </DrawingBoundary>
    )
  );
}
