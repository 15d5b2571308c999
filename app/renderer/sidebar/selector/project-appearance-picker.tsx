/*
 * Lets the user pick a gradient and an icon for a project, in two groups of toggle buttons inside
 * a popover. A click goes through change, which hands the project and a patch with just the
 * clicked field to onChange, and ignores further clicks until that promise settles. The choice
 * isn't kept here: the pressed buttons follow the project prop, so a new choice shows once the
 * parent passes the changed project.
 */
import { useState } from 'react';
import { projectGradientIds, projectGradientStyle } from '../../identity/project-gradient';
import { projectIconFor, projectIcons } from '../../identity/project-icon';
import { classNames, Icon, Popover, PopoverContent, PopoverTrigger } from '../../kit';
import type { Project } from '../../services/cloud/projects/project';

/**
 * A patch carries one field, such as { icon: 'folder' }, which type-checks because both fields are
 * optional in Project.
 */
export type ProjectAppearance = Pick<Project, 'gradient' | 'icon'>;

/** A popover that changes the project's color and icon. */
export function ProjectAppearancePicker({
  project,
  onChange,
  className,
}: {
  project: Project;
  onChange(project: Project, patch: ProjectAppearance): Promise<void>;
  className?: string;
}) {
  const [isSaving, setIsSaving] = useState(false);
  // A project without a gradient has button 1 pressed, and one without an icon has 'folder'
  // pressed.
  const gradient = project.gradient ?? 1;
  const iconId = project.icon ?? 'folder';
  const change = async (patch: ProjectAppearance) => {
    // The buttons are only marked with aria-disabled, so they stay focusable and still send clicks
    // during a save.
    if (isSaving) return;
    setIsSaving(true);
    try {
      await onChange(project, patch);
    } finally {
      // Also runs if onChange rejects, since otherwise later clicks would be ignored.
      setIsSaving(false);
    }
  };
  return (
    <Popover>
      <PopoverTrigger
        title="Change project icon and color"
        aria-label="Change project icon and color"
        className={classNames('project-appearance', className)}
      >
        <Icon icon={projectIconFor(project.icon)} />
      </PopoverTrigger>
      <PopoverContent
        align="start"
        sideOffset={8}
        aria-label={`Appearance for ${project.name}`}
        className="appearance-choices"
      >
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need its default styles removed */}
        <div role="group" aria-label="Project color" className="appearance-choices__colors">
          {projectGradientIds.map((id) => (
            <button
              key={id}
              type="button"
              aria-label={`Gradient ${id}`}
              aria-pressed={id === gradient}
              aria-disabled={isSaving}
              style={projectGradientStyle(id)}
              onClick={() => void change({ gradient: id })}
            />
          ))}
        </div>
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would need its default styles removed */}
        <div role="group" aria-label="Project icon" className="appearance-choices__icons">
          {projectIcons.map(({ id, label, icon }) => (
            <button
              key={id}
              type="button"
              aria-label={label}
              aria-pressed={id === iconId}
              aria-disabled={isSaving}
              onClick={() => void change({ icon: id })}
            >
              <Icon icon={icon} />
            </button>
          ))}
        </div>
      </PopoverContent>
    </Popover>
  );
}
