import { type ComponentType, lazy, type RefAttributes } from 'react';
import {
  type AnimatedIconHandle,
  type AnimatedIconProps,
  CloudUploadIcon,
  FileDiffIcon,
  FileTextIcon,
  GitCompareIcon,
  GlobeIcon,
  ListChecksIcon,
  ShieldUserIcon,
} from '../kit';
import type { RightRailBodyProps } from '../screen-interfaces';
import type { ProjectSurface } from '../services/placement/project-surface';
import { WorkingAgentsBadge } from './background/working-agents-badge';
import { PublishActivityBadge } from './publishing/publish-activity-badge';
import type { RightRailTabId } from './state/rail-state';

interface RightRailRelevanceContext
  extends Pick<ProjectSurface, 'status' | 'projectId' | 'projectPath' | 'remoteConversationId'> {
  hasFileTabs: boolean;
  /** Whether the user owns the project. */
  isOwner: boolean;
}

export interface RightRailTabDefinition {
  id: RightRailTabId;
  label: string;
  /** The title of the tool's tab, if it differs from `label`. */
  tabLabel?: string;
  icon: ComponentType<AnimatedIconProps & RefAttributes<AnimatedIconHandle>>;
  Body: ComponentType<RightRailBodyProps>;
  Badge?: ComponentType;
  /** Whether the tool keeps its state, such as typed text, while another tool is shown. */
  keepsState?: boolean;
  relevant(context: RightRailRelevanceContext): boolean;
  /** The description in the menu for new tabs. Tools without a description aren't in that menu. */
  description?: string;
}

// Large panels are loaded when they are first shown.
const ChangesPanel = lazy(async () => ({
  default: (await import('../changes/panel/changes-panel')).ChangesPanel,
}));
const CodeDiffPanel = lazy(async () => ({
  default: (await import('../changes/working-tree/code-diff-panel')).CodeDiffPanel,
}));

const PreviewTabBody = lazy(async () => ({
  default: (await import('./browser/preview-tab-body')).PreviewTabBody,
}));

/** The tools of the side panel, in the order of the menu for new tabs. */
export const rightRailTabRegistry: readonly RightRailTabDefinition[] = [
  {
    id: 'browser',
    label: 'Preview',
    icon: GlobeIcon,
    Body: PreviewTabBody,
    relevant: ({ projectId, projectPath, remoteConversationId }) =>
      Boolean(projectId || projectPath || remoteConversationId),
    description: 'Open a live web preview for this project.',
  },
  {
    id: 'background-agents',
    label: 'Background Agents',
    icon: ShieldUserIcon,
    Body: lazy(async () => ({
      default: (await import('./background/background-agents-panel')).BackgroundAgentsPanel,
    })),
    Badge: WorkingAgentsBadge,
    keepsState: true,
    relevant: () => true,
    description: 'Review delegated agents and background tasks.',
  },
  {
    id: 'files',
    label: 'Files',
    icon: FileTextIcon,
    Body: lazy(async () => ({
      default: (await import('./files/files-tab-body')).FilesTabBody,
    })),
    relevant: ({ projectPath, remoteConversationId, hasFileTabs }) =>
      Boolean(projectPath || remoteConversationId || hasFileTabs),
    description: 'View files and documents that you open from the chat.',
  },
  {
    id: 'changes',
    label: 'Changes',
    icon: GitCompareIcon,
    Body: ChangesPanel,
    relevant: ({ projectId, projectPath, remoteConversationId }) =>
      Boolean(projectId || projectPath || remoteConversationId),
    description: 'Review uncommitted work, committed changes, and pull requests.',
  },
  {
    id: 'diff',
    label: 'Working tree',
    icon: FileDiffIcon,
    Body: CodeDiffPanel,
    relevant: ({ status }) => status !== 'projectless',
  },
  {
    id: 'board',
    label: 'Board',
    tabLabel: 'Tasks',
    icon: ListChecksIcon,
    Body: lazy(async () => ({
      default: (await import('./board/board-tab-body')).BoardTabBody,
    })),
    relevant: ({ projectId }) => Boolean(projectId),
    description: 'Track tasks on the project board.',
  },
  {
    id: 'deployments',
    label: 'Publish',
    icon: CloudUploadIcon,
    Body: lazy(async () => ({
      default: (await import('./publishing/publish-panel')).PublishPanel,
    })),
    Badge: PublishActivityBadge,
    keepsState: true,
    // Requires a local copy of the project, except for members of a shared project, who always see this tab.
    relevant: ({ projectId, projectPath, isOwner }) =>
      Boolean(projectId && (projectPath || !isOwner)),
    description: 'View publish status and publish history.',
  },
];

/**
 * Returns the tabs that are available for the chat on screen. Returns all tabs while the chat's project is still
 * loading.
 */
export const getAvailableTabs = (
  registry: readonly RightRailTabDefinition[],
  context: RightRailRelevanceContext,
): readonly RightRailTabDefinition[] =>
  registry.filter((tab) => context.status === 'loading' || tab.relevant(context));
