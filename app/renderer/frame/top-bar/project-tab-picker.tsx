/*
 * Lets the user search the account's projects and choose one to open in a new tab. The dialog
 * supplies the frame and the accessible name, while Picker loads the list, filters it on each
 * render and shows either matches or a notice. A choice by click or by Enter takes the same path:
 * it is reported first, and then the dialog is asked to close.
 */
import { useQuery } from '@tanstack/react-query';
import { Search, X } from 'lucide-react';
import { useEffect, useId, useRef, useState } from 'react';
import { containsMatch, createSearchPattern } from '../../../../base/common/search-pattern';
import { AppModal, Button, Icon, iconSizes } from '../../kit';
import { chooseFirstOnEnter } from '../../kit/choose-first-on-enter';
import { isFailing } from '../../services/cloud/account-query-client';
import { cloudApi } from '../../services/cloud/cloud-api';
import { getDistinctProjectName, type Project } from '../../services/cloud/projects/project';
import './project-tab-picker.css';

/** The delay before the search field is focused, because the dialog first moves the focus itself when it opens. */
const FOCUS_AFTER_MS = 40;

/**
 * Keeps the projects whose name matches, in their given order. The query is trimmed first, so '
 * tax ' finds the same as 'tax'. Callers get their own element type back.
 */
export function filterProjectsByName<Named extends { name: string }>(
  projects: readonly Named[],
  query: string,
): readonly Named[] {
  const pattern = createSearchPattern(query.trim());
  return projects.filter(({ name }) => containsMatch(name, pattern));
}

function Picker({ onClose, onChoose }: { onClose(): void; onChoose(project: Project): void }) {
  // The result is cached under the key 'projects', so other queries with this key in the same
  // client share it. The data is undefined until a first load succeeds.
  const listed = useQuery({ queryKey: ['projects'], queryFn: cloudApi.listProjects });
  const projects = listed.data;
  const hasFailed = isFailing(listed);
  const [query, setQuery] = useState('');
  const field = useRef<HTMLInputElement>(null);
  // Runs once per mount. Clearing the timer keeps it from firing after the picker is gone.
  useEffect(() => {
    const timer = setTimeout(() => field.current?.focus(), FOCUS_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);

  // A list that has not arrived counts as empty, so the key handler has no project to offer yet.
  const matchingProjects = filterProjectsByName(projects ?? [], query);
  // The order matters to the caller: onChoose runs while the dialog is still open, and if it
  // throws, the dialog is not closed.
  const choose = (project: Project) => {
    onChoose(project);
    onClose();
  };
  const missing = hasFailed ? 'Could not load projects.' : 'Loading projects…';
  // With a list, the notice appears just when nothing matches, and is false otherwise. Without
  // one, it tells whether loading is under way or has failed. A list that is already there
  // therefore stays usable even if a later reload fails.
  const notice = projects ? matchingProjects.length === 0 && 'No projects found.' : missing;
  // Names are made distinct against the whole list and not the matches, so that a project's label
  // does not depend on what is typed.
  return (
    <>
      <div className="project-tab-picker__search">
        <Icon icon={Search} size={iconSizes.sm} />
        <input
          ref={field}
          placeholder="Select a project for a new tab"
          aria-label="Select a project for a new tab"
          value={query}
          onChange={({ target }) => setQuery(target.value)}
          onKeyDown={chooseFirstOnEnter(matchingProjects, choose)}
        />
        <Button
          variant="ghost"
          size="icon-sm"
          className="icon-button"
          aria-label="Close project picker"
          onClick={onClose}
        >
          <Icon icon={X} size={iconSizes.sm} />
        </Button>
      </div>
      <div className="project-tab-picker__results">
        <h3>Projects</h3>
        {notice && (
          <p role={hasFailed ? 'alert' : 'status'} className="project-tab-picker__notice">
            {notice}
          </p>
        )}
        <ul>
          {matchingProjects.map((project) => (
            <li key={project.id}>
              <button
                type="button"
                className="project-tab-picker__project"
                onClick={() => choose(project)}
              >
                <b>{getDistinctProjectName(project, projects ?? [])}</b>
                <span>Open this project in a new tab</span>
              </button>
            </li>
          ))}
        </ul>
      </div>
    </>
  );
}

/** A dialog in which the user chooses a project to open in a new tab. */
export function OpenProjectInNewTabDialog({
  open,
  ...picker
}: {
  open: boolean;
  /**
   * Called by the close button, by the dialog itself and after a project has been chosen.
   */
  onClose(): void;
  onChoose(project: Project): void;
}) {
  // Ties the dialog to its heading, which is visually hidden but gives screen readers a name for
  // it.
  const headingId = useId();
  return (
    <AppModal
      open={open}
      size="lg"
      className="project-tab-picker"
      labelledBy={headingId}
      closeOnOverlayClick
      onClose={picker.onClose}
    >
      <h2 id={headingId} className="visually-hidden">
        Open a new tab
      </h2>
      <Picker {...picker} />
    </AppModal>
  );
}
