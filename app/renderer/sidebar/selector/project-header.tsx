/*
 * Renders the bar for the open project and owns the state of the project selector and of renaming.
 * The name is either a button that toggles the selector panel or, during a rename, a text field;
 * only one of them is mounted at a time. The button element is kept in state as the panel's
 * anchor. The project's options menu uses the shared sidebar menus instead, and adds the rename
 * action in front of the actions from the parent.
 */
import { ChevronDown, Ellipsis, Folder, PenLine } from 'lucide-react';
import { useCallback, useRef, useState } from 'react';
import { useChatsWaitingForUser } from '../../conversation/permissions/use-open-questions';
import { projectGradientStyle } from '../../identity/project-gradient';
import { projectIconFor } from '../../identity/project-icon';
import { Button, classNames, Icon, RenameField } from '../../kit';
import type { Project } from '../../services/cloud/projects/project';
import { useIsChatOrProjectBeingRemoved } from '../../services/pending-removals';
import { ActionMenu } from '../action-menu';
import type { SidebarAction } from '../sidebar-action';
import { findProjectsWithQuestions } from './find-projects-with-questions';
import { PendingQuestionDot } from './pending-question-dot';
import { type ProjectAppearance, ProjectAppearancePicker } from './project-appearance-picker';
import { type ProjectChoices, ProjectSelectorPanel } from './project-selector-panel';

/**
 * The set of asking projects is left out because the header computes it and passes it to the panel
 * itself.
 */
export interface ProjectHeaderProps extends Omit<ProjectChoices, 'asking'> {
  activeProject: Project | null;
  headerActions: readonly SidebarAction<Project>[];
  onRenameProject(project: Project, name: string): void;
  onProjectAppearanceChange(project: Project, patch: ProjectAppearance): Promise<void>;
}

/** Shows the open project, with a menu and a selector for switching to another one. */
export function ProjectHeader({
  activeProject,
  headerActions,
  onRenameProject,
  onProjectAppearanceChange,
  ...choices
}: ProjectHeaderProps) {
  // Hooks must run on every render, so the call is made even without an open project.
  const isLeaving = useIsChatOrProjectBeingRemoved(activeProject?.id ?? '');
  // State and not a ref, so that the panel renders again with its anchor once the button is
  // mounted.
  const [selector, setSelector] = useState<HTMLElement | null>(null);
  const [isOpen, setIsOpen] = useState(false);
  const [choiceCount, setChoiceCount] = useState(0);
  // An ID and not a flag, so switching projects ends the rename: with 'a' stored and 'b' open,
  // isRenamed is false.
  const [renamedId, setRenamedId] = useState<string | null>(null);
  // Tells the name button, when it mounts again after a rename, whether to take the focus. It is
  // false at first, so the first mount doesn't steal the focus.
  const shouldFocusName = useRef(false);
  // React calls this with the button when it mounts and with null when it unmounts. It must stay
  // the same function: a new one on each render would be detached and attached each time, and
  // setting the state there would cause yet another render.
  const handleNameButton = useCallback((button: HTMLElement | null) => {
    setSelector(button);
    if (button && shouldFocusName.current) button.focus();
    shouldFocusName.current = false;
  }, []);
  const { openMenu, toggleMenu, closeMenu } = choices.menus;
  // Only 'member' is excluded, so a project without a role counts as the user's own.
  const isOwn = activeProject !== null && activeProject.access_role !== 'member';
  const renaming: SidebarAction<Project> = {
    id: 'rename',
    label: 'Rename project',
    icon: PenLine,
    isOffered: () => isOwn,
    run: ({ id }) => setRenamedId(id),
  };
  const isRenamed = activeProject !== null && renamedId === activeProject.id;
  // The kind 'active-project' keeps this menu apart from the one of the same project's row in the
  // panel, which uses 'listed-project'.
  const isMenuOpen = choices.menus.isOpen('active-project', activeProject?.id);
  const asking = findProjectsWithQuestions(choices.projects, useChatsWaitingForUser());
  // Whether an agent waits for an answer in a project that isn't open. Questions in the open project are marked in the
  // list of its chats.
  const isAskedElsewhere = [...asking].some((id) => id !== activeProject?.id);

  return (
    <div
      className={classNames(
        'project-selector',
        activeProject && 'project-selector--project',
        isLeaving && 'is-dimmed',
      )}
      style={activeProject ? projectGradientStyle(activeProject.gradient) : undefined}
    >
      {isOwn && !isRenamed ? (
        <ProjectAppearancePicker
          key={activeProject.id}
          project={activeProject}
          onChange={onProjectAppearanceChange}
        />
      ) : (
        <Icon
          icon={activeProject ? projectIconFor(activeProject.icon) : Folder}
          className="project-selector__icon"
        />
      )}
      {isRenamed ? (
        <RenameField
          name={activeProject.name}
          label={`Rename ${activeProject.name}`}
          className="project-selector__field"
          onRename={(name) => onRenameProject(activeProject, name)}
          onEnd={(byKeyboard) => {
            // Must be set before the name button mounts again, as handleNameButton reads it then.
            // Only a rename that ended by keyboard returns the focus.
            shouldFocusName.current = byKeyboard;
            setRenamedId(null);
          }}
        />
      ) : (
        <button
          ref={handleNameButton}
          type="button"
          aria-haspopup="menu"
          aria-expanded={isOpen}
          className="project-selector__name"
          onClick={() => setIsOpen(!isOpen)}
          onDoubleClick={() => {
            if (!isOwn) return;
            // The clicks of a double click have already toggled the panel twice, so it is closed
            // explicitly before the field replaces its anchor.
            setIsOpen(false);
            setRenamedId(activeProject.id);
          }}
        >
          <span className="u-nav-row__title">{activeProject?.name ?? 'Select project'}</span>
          <Icon icon={ChevronDown} size={14} />
          {isAskedElsewhere && (
            <PendingQuestionDot label="Another project is waiting for your answer" />
          )}
        </button>
      )}
      {activeProject && (
        <Button
          variant="ghost"
          size="icon-xs"
          title="Project options"
          aria-label="Project options"
          aria-haspopup="menu"
          aria-expanded={isMenuOpen}
          className="icon-button project-selector__options"
          onClick={({ currentTarget }) =>
            toggleMenu('active-project', activeProject.id, currentTarget)
          }
        >
          <Icon icon={Ellipsis} />
        </Button>
      )}
      <ProjectSelectorPanel
        // Remounts the panel after a choice, to skip its closing animation.
        key={choiceCount}
        {...choices}
        asking={asking}
        anchor={selector}
        isOpen={isOpen}
        activeProjectId={activeProject?.id ?? null}
        onClose={() => setIsOpen(false)}
        onChoose={() => {
          setIsOpen(false);
          // The new key also discards the panel's state, so the next opening starts with an empty
          // search. Closing without a choice keeps the key.
          setChoiceCount(choiceCount + 1);
        }}
      />
      <ActionMenu
        subject={isMenuOpen ? activeProject : null}
        anchor={openMenu?.anchor ?? null}
        actions={[renaming, ...headerActions]}
        placement="bottom-end"
        label="Project options"
        onClose={closeMenu}
      />
    </div>
  );
}
