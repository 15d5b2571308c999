/*
 * Renders one row of the project list: the row itself selects the project, and two trailing
 * buttons open it as a tab or toggle its menu. The row holds no state: the list tells it whether
 * it is active, asking or has its menu open. Each handler gets the project as an argument, so one
 * set of functions can serve all rows and the memoized component can skip unchanged ones.
 */
import { AppWindow, Ellipsis } from 'lucide-react';
import { memo } from 'react';
import { Button, Icon, PickerItem } from '../../kit';
import type { Project } from '../../services/cloud/projects/project';
import { useIsChatOrProjectBeingRemoved } from '../../services/pending-removals';
import { PendingQuestionDot } from './pending-question-dot';
import { ProjectArtwork } from './project-artwork';

interface ProjectChoiceProps {
  /**
   * The memo compares this by identity, so a changed project must arrive as a new object, or the
   * row keeps its old content.
   */
  project: Project;
  /**
   * The project's name. If another project has the same name, the name of the parent folder is added in parentheses.
   */
  name: string;
  isActive: boolean;
  isAsking: boolean;
  isMenuOpen: boolean;
  /** The ARIA role of the entry and its buttons. */
  role: 'button' | 'menuitem';
  onSelect(project: Project): void;
  onOpenTab(project: Project): void;
  /**
   * The anchor is the clicked options button, so the menu can be placed next to it.
   */
  onToggleMenu(project: Project, anchor: HTMLElement): void;
}

/**
 * Only 1 takes the singular: 1 gives "1 chat", and 0 gives "0 chats".
 */
const formatChatCount = (count: number) => `${count} ${count === 1 ? 'chat' : 'chats'}`;

/**
 * A project in the project selector. Its functions must stay the same between renders, because there may be hundreds of
 * projects.
 */
export const ProjectChoice = memo(function ProjectChoice({
  project,
  name,
  isActive,
  isAsking,
  isMenuOpen,
  role,
  onSelect,
  onOpenTab,
  onToggleMenu,
}: ProjectChoiceProps) {
  // An undefined count hides the number, while 0 is still shown. An empty path makes the tooltip
  // fall back to the name.
  const { path, conversation_count: count } = project;
  return (
    <PickerItem
      role={role}
      className={useIsChatOrProjectBeingRemoved(project.id) ? 'is-dimmed' : undefined}
      selected={isActive}
      title={path || name}
      icon={<ProjectArtwork project={project} />}
      trailingContent={
        <>
          <Button
            variant="ghost"
            size="icon-xs"
            role={role}
            title="Open as new tab"
            aria-label={`Open ${name} as a new tab`}
            className="icon-button"
            onClick={() => onOpenTab(project)}
          >
            <Icon icon={AppWindow} size={14} />
          </Button>
          <Button
            variant="ghost"
            size="icon-xs"
            role={role}
            title="More options"
            aria-label={`More options for ${name}`}
            aria-haspopup="menu"
            aria-expanded={isMenuOpen}
            className="icon-button"
            onClick={({ currentTarget }) => onToggleMenu(project, currentTarget)}
          >
            <Icon icon={Ellipsis} size={14} />
          </Button>
        </>
      }
      onClick={() => onSelect(project)}
    >
      <span className="project-choices__name">{name}</span>
      {isAsking && <PendingQuestionDot label="Waiting for your answer" />}
      {count !== undefined && (
        <span className="project-choices__count">{formatChatCount(count)}</span>
      )}
    </PickerItem>
  );
});
