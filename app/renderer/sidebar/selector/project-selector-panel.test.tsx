/*
 * Renders the real selector panel with stubbed handlers and drives it the way a user would,
 * through its labels, roles and keys. The tests cover a long list with a search field, a short
 * list that acts as a menu, and the names of projects that share one. The Selector wrapper
 * supplies defaults for the props, which each test overrides as needed.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { AppWindow } from 'lucide-react';
import type { ComponentProps } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import type { Project } from '../../services/cloud/projects/project';
import { useSidebarMenus } from '../open-menu';
import { ProjectSelectorPanel } from './project-selector-panel';

// Unmounts the panel after each test, so that queries on the shared document don't find entries of
// an earlier one.
afterEach(cleanup);

/**
 * 40 is above the limit of 8 for a list without a search field. In a window 768 pixels high, the
 * first render has ceil(768 / 28) = 28 entries, so the last projects are still missing.
 */
const projects = Array.from({ length: 40 }, (_, place) => ({
  id: `${place}`,
  name: `Project ${place}`,
})) as Project[];

const noop = () => {};

/**
 * A component, because useSidebarMenus is a hook. The remaining props are spread last and so
 * replace the defaults.
 */
function Selector({
  listed = projects,
  onSelectProject = noop,
  ...props
}: Partial<ComponentProps<typeof ProjectSelectorPanel>> & { listed?: Project[] }) {
  return (
    <ProjectSelectorPanel
      isOpen
      anchor={document.body}
      projects={listed}
      activeProjectId={null}
      asking={new Set()}
      menus={useSidebarMenus()}
      menuProject={null}
      selectorActions={[]}
      onClose={noop}
      onChoose={noop}
      onSelectProject={onSelectProject}
      onOpenProjectTab={noop}
      onStartNewProject={noop}
      onOpenExistingFolder={noop}
      {...props}
    />
  );
}

it('the project search also finds projects whose entries haven’t been rendered yet', async () => {
  const onSelectProject = vi.fn();
  render(<Selector onSelectProject={onSelectProject} />);
  const search = screen.getByLabelText('Search projects');
  fireEvent.change(search, { target: { value: 'project 39' } });
  screen.getByText('Project 39');
  fireEvent.keyDown(search, { key: 'Enter' });
  // Enter in an emptied field must select nothing, which is why exactly one call is expected
  // below.
  fireEvent.change(search, { target: { value: '' } });
  fireEvent.keyDown(search, { key: 'Enter' });
  expect(onSelectProject.mock.calls).toEqual([[projects[39]]]);
  // The remaining entries are added by timers, so the test has to wait for the last one.
  await screen.findByText('Project 39');
  expect(screen.getAllByText(/^Project \d+$/)).toHaveLength(projects.length);
});

it('opening a project as a new tab from its menu closes the project selector', async () => {
  const [onClose, onOpenProjectTab] = [vi.fn(), vi.fn()];
  const shop = { id: 'a', name: 'Shop' } as Project;
  // The panel replaces the run function of the action with the ID 'tab', so this noop isn't what
  // the click calls.
  const openAsTab = { id: 'tab', label: 'Open as new tab', icon: AppWindow, run: noop };
  const selector = { listed: [shop], menuProject: shop, selectorActions: [openAsTab] };
  render(<Selector {...selector} {...{ onClose, onOpenProjectTab }} />);
  // With a single project there is no search field, so the row's buttons have the role 'menuitem'.
  fireEvent.click(screen.getByRole('menuitem', { name: 'More options for Shop' }));
  fireEvent.click(await screen.findByText('Open as new tab'));
  expect(onClose).toHaveBeenCalledOnce();
  expect(onOpenProjectTab).toHaveBeenCalledExactlyOnceWith(shop);
});

it('projects with the same name are listed with their parent folders', () => {
  const shop = { id: 'a', name: 'Shop', path: '/home/ada/north/shop' } as Project;
  // The backslashes check that the parent folder is also found in a Windows path.
  const other = { ...shop, id: 'b', path: 'C:\\work\\south\\shop' };
  render(<Selector listed={[shop, other, { ...shop, id: 'c', name: 'Notes' }]} />);
  for (const name of ['Shop (north)', 'Shop (south)', 'Notes']) screen.getByText(name);
});
