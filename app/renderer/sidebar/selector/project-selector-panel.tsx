/*
 * Shows the projects, newest first, in a panel with a search field for long lists, followed by the
 * items for adding a project. The outer component picks the kind of panel; Choices holds the
 * search text and the number of rendered rows. Projects are sorted, then filtered, and only then
 * cut to that number, so a search covers rows that haven't been rendered. Selecting a project,
 * opening a tab and toggling a menu each go through one stable function shared by all rows.
 */
import { useEffect, useMemo, useState } from 'react';
import { PickerPanel, PickerSearchField } from '../../kit';
import { chooseFirstOnEnter } from '../../kit/choose-first-on-enter';
import { useLatestCallback } from '../../kit/use-latest-callback';
import { getDistinctProjectName, type Project } from '../../services/cloud/projects/project';
import { ActionMenu } from '../action-menu';
import type { SidebarMenus } from '../open-menu';
import type { SidebarAction } from '../sidebar-action';
import { type AddProjectActions, AddProjectItems } from '../sidebar-action-list';
import { ProjectChoice } from './project-choice';
import { compareProjectsNewestFirst, filterProjects, needsSearchField } from './project-order';

export interface ProjectChoices extends AddProjectActions {
  projects: readonly Project[];
  /** The IDs of the projects in which an agent is waiting for an answer. */
  asking: ReadonlySet<string>;
  /**
   * Shared with the header's own menu, so the kind tells which of the two is open.
   */
  menus: SidebarMenus;
  /** The project whose menu is open. */
  menuProject: Project | null;
  selectorActions: readonly SidebarAction<Project>[];
  onSelectProject(project: Project): void;
  onOpenProjectTab(project: Project): void;
}

interface ProjectSelectorPanelProps extends ProjectChoices {
  /**
   * Null while the header's name button isn't mounted, as during a rename.
   */
  anchor: HTMLElement | null;
  isOpen: boolean;
  activeProjectId: string | null;
  onClose(): void;
  /** Called when the user has selected a project. */
  onChoose(): void;
}

const ENTRY_HEIGHT = 28;
/**
 * Rounded up so that a partly visible row is included: a height of 900 gives 900 / 28 = 32.1, so
 * 33 rows.
 */
const getVisibleEntryCount = () => Math.ceil(window.innerHeight / ENTRY_HEIGHT);

/** The panel in which the user selects a project. */
export function ProjectSelectorPanel({ anchor, isOpen, ...choices }: ProjectSelectorPanelProps) {
  // Depends on all projects and not on the matches, so the field doesn't vanish while the user
  // types. With 8 projects the panel is a menu, with 9 a dialog that focuses its field.
  const isSearched = needsSearchField(choices.projects);
  return (
    <PickerPanel
      open={isOpen}
      onClose={choices.onClose}
      referenceElement={anchor}
      placement="bottom-start"
      role={isSearched ? 'dialog' : 'menu'}
      ariaLabel="Select a project"
      className="project-choices"
      autoFocusOnOpen={isSearched}
    >
      <Choices {...choices} isSearched={isSearched} />
    </PickerPanel>
  );
}

function Choices({
  activeProjectId,
  isSearched,
  onClose,
  onChoose,
  projects,
  asking,
  menus: { openMenu, isOpen: isMenuOpen, toggleMenu, closeMenu },
  menuProject,
  selectorActions,
  onSelectProject,
  onOpenProjectTab,
  ...beginnings
}: Omit<ProjectSelectorPanelProps, 'anchor' | 'isOpen'> & { isSearched: boolean }) {
  const [search, setSearch] = useState('');
  // Sorts a copy, as the prop is read-only, and only when the projects change, not on each typed
  // letter.
  const newestFirst = useMemo(() => projects.toSorted(compareProjectsNewestFirst), [projects]);
  // The text is ignored without a search field. Otherwise, if the number of projects fell to 8
  // while a search was entered, a filter would remain that the user can't see or clear.
  const matchingProjects = filterProjects(newestFirst, isSearched ? search : '');
  // The number of rendered entries. Begins with those that fit into the window, and then grows step by step.
  const [renderedCount, setRenderedCount] = useState(getVisibleEntryCount);
  useEffect(() => {
    // Ends the growth. With 40 matches and steps of 28, the count goes from 28 to 56 and stays
    // there. It never shrinks, so clearing a search doesn't start over.
    if (renderedCount >= matchingProjects.length) return;
    // Without a delay, but in a later task, so the browser can show the rows so far and handle
    // input between the steps.
    const timer = setTimeout(() => setRenderedCount(renderedCount + getVisibleEntryCount()));
    return () => clearTimeout(timer);
  }, [renderedCount, matchingProjects.length]);
  // A menu may only contain menu items, while a dialog with a text field needs ordinary buttons.
  const role = isSearched ? 'button' : 'menuitem';
  // Must keep its identity, or each render would give the memoized rows a new prop and render them
  // all again. Enter in the search field uses it too, with the first match.
  const select = useLatestCallback((project: Project) => {
    onChoose();
    onSelectProject(project);
  });
  // Calls onClose and not onChoose, so the panel isn't remounted and can play its closing
  // animation.
  const openTab = useLatestCallback((project: Project) => {
    onClose();
    onOpenProjectTab(project);
  });
  // Opening a tab from a project's menu also closes this panel.
  const actions = selectorActions.map((action) =>
    action.id === 'tab' ? { ...action, run: openTab } : action,
  );
  // Toggles by project ID, with the clicked button as the menu's anchor.
  const toggleOptions = useLatestCallback(({ id }: Project, button: HTMLElement) =>
    toggleMenu('listed-project', id, button),
  );

  return (
    <>
      {isSearched && (
        <PickerSearchField
          aria-label="Search projects"
          placeholder="Search projects"
          value={search}
          onChange={({ target }) => setSearch(target.value)}
          onKeyDown={chooseFirstOnEnter(matchingProjects, select)}
        />
      )}
      {matchingProjects.slice(0, renderedCount).map((project) => (
        <ProjectChoice
          key={project.id}
          project={project}
          name={getDistinctProjectName(project, projects)}
          isActive={project.id === activeProjectId}
          isAsking={asking.has(project.id)}
          isMenuOpen={isMenuOpen('listed-project', project.id)}
          role={role}
          onSelect={select}
          onOpenTab={openTab}
          onToggleMenu={toggleOptions}
        />
      ))}
      {isSearched && matchingProjects.length === 0 && <p role="status">No projects found</p>}
      {projects.length > 0 && <hr className="dropdown-menu__separator" />}
      <AddProjectItems
        {...beginnings}
        role={role}
        startLabel="Create new project"
        onClose={onClose}
      />
      <ActionMenu
        subject={openMenu?.kind === 'listed-project' ? menuProject : null}
        anchor={openMenu?.anchor ?? null}
        actions={actions}
        placement="right-start"
        label={`Options for ${menuProject?.name}`}
        onClose={closeMenu}
      />
    </>
  );
}
