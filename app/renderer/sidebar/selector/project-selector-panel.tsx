import { AppWindow, Ellipsis } from 'lucide-react';
import { useState } from 'react';
import {
  Button,
  Icon,
  PickerItem,
  PickerPanel,
  PickerSearchField,
  ShortcutTooltip,
} from '../../kit';
import type { Project } from '../../services/cloud/projects/project';
import { ProjectBeginningItems, type ProjectBeginnings } from '../action-list';
import { ActionMenu } from '../action-menu';
import type { SidebarMenus } from '../open-menu';
import type { SidebarAction } from '../sidebar-action';
import { ProjectArtwork } from './project-artwork';
import { compareProjectsNewestFirst, isSearchable, matchingProjects } from './project-order';

export interface ProjectChoices extends ProjectBeginnings {
  projects: readonly Project[];
  menus: SidebarMenus;
  /** The one whose menu is open. */
  menuProject: Project | null;
  selectorActions: readonly SidebarAction<Project>[];
  onSelectProject(project: Project): void;
  onOpenProjectTab(project: Project): void;
}

const chats = (count: number) => `${count} ${count === 1 ? 'chat' : 'chats'}`;

/** The user's projects, to go to one. */
export function ProjectSelectorPanel({
  anchor,
  isOpen,
  activeProjectId,
  onClose,
  projects,
  menus: { openMenu, isOpen: isMenuOpen, toggleMenu, closeMenu },
  menuProject,
  selectorActions,
  onSelectProject,
  onOpenProjectTab,
  ...beginnings
}: ProjectChoices & {
  anchor: HTMLElement | null;
  isOpen: boolean;
  activeProjectId: string | null;
  onClose(): void;
}) {
  const [search, setSearch] = useState('');
  const isSearched = isSearchable(projects);
  const query = isSearched ? search : '';
  const found = matchingProjects(projects, query).toSorted(compareProjectsNewestFirst);
  const close = () => {
    setSearch('');
    onClose();
  };
  const role = isSearched ? 'button' : 'menuitem';

  return (
    <PickerPanel
      open={isOpen}
      onClose={close}
      referenceElement={anchor}
      placement="bottom-start"
      role={isSearched ? 'dialog' : 'menu'}
      ariaLabel="Select a project"
      className="project-choices"
      autoFocusOnOpen={isSearched}
    >
      {isSearched && (
        <PickerSearchField
          aria-label="Search projects"
          placeholder="Search projects"
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
      )}
      {found.map((project) => {
        const { id, name, conversation_count } = project;
        return (
          <PickerItem
            key={id}
            role={role}
            selected={id === activeProjectId}
            icon={<ProjectArtwork project={project} />}
            trailingContent={
              <>
                <ShortcutTooltip label="Open as new tab">
                  <Button
                    variant="ghost"
                    size="icon-xs"
                    role={role}
                    aria-label={`Open ${name} as a new tab`}
                    className="icon-button"
                    onClick={() => {
                      close();
                      onOpenProjectTab(project);
                    }}
                  >
                    <Icon icon={AppWindow} size={14} />
                  </Button>
                </ShortcutTooltip>
                <Button
                  variant="ghost"
                  size="icon-xs"
                  role={role}
                  title="More options"
                  aria-label={`More options for ${name}`}
                  aria-haspopup="menu"
                  aria-expanded={isMenuOpen('listed-project', id)}
                  className="icon-button"
                  onClick={({ currentTarget }) => toggleMenu('listed-project', id, currentTarget)}
                >
                  <Icon icon={Ellipsis} size={14} />
                </Button>
              </>
            }
            onClick={() => {
              close();
              onSelectProject(project);
            }}
          >
            <span className="project-choices__name">{name}</span>
            {conversation_count !== undefined && (
              <span className="project-choices__count">{chats(conversation_count)}</span>
            )}
          </PickerItem>
        );
      })}
      {isSearched && found.length === 0 && <p role="status">No projects found</p>}
      {projects.length > 0 && <hr className="dropdown-menu__separator" />}
      <ProjectBeginningItems
        {...beginnings}
        role={role}
        startLabel="Create new project"
        onClose={close}
      />
      <ActionMenu
        subject={openMenu?.kind === 'listed-project' ? menuProject : null}
        anchor={openMenu?.anchor ?? null}
        actions={selectorActions}
        placement="right-start"
        label={`Options for ${menuProject?.name}`}
        onClose={closeMenu}
      />
    </PickerPanel>
  );
}
