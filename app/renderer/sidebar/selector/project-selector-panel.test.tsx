import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { Project } from '../../services/cloud/projects/project';
import { useSidebarMenus } from '../open-menu';
import { ProjectSelectorPanel } from './project-selector-panel';

afterEach(cleanup);

const projects = Array.from({ length: 40 }, (_, place) => ({
  id: `${place}`,
  name: `Project ${place}`,
})) as Project[];

const noop = () => {};

function Selector({ listed = projects, onSelectProject = noop }) {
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
  fireEvent.change(search, { target: { value: '' } });
  fireEvent.keyDown(search, { key: 'Enter' });
  expect(onSelectProject.mock.calls).toEqual([[projects[39]]]);
  await screen.findByText('Project 39');
  expect(screen.getAllByText(/^Project \d+$/)).toHaveLength(projects.length);
});

it('projects with the same name are listed with their parent folders', () => {
  const shop = { id: 'a', name: 'Shop', path: '/home/ada/north/shop' } as Project;
  const other = { ...shop, id: 'b', path: 'C:\\work\\south\\shop' };
  render(<Selector listed={[shop, other, { ...shop, id: 'c', name: 'Notes' }]} />);
  for (const name of ['Shop (north)', 'Shop (south)', 'Notes']) screen.getByText(name);
});
