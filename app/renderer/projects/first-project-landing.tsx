/*
 * Shows a logo and two large buttons, one for creating a project and one for importing one. The
 * page keeps no state: a click goes straight to a callback of the parent. The position of the
 * logo's highlight is written to CSS variables on the element itself, so moving the pointer
 * doesn't make React render again.
 */
import { ArrowRight, FolderInput, FolderPlus } from 'lucide-react';
import type { PointerEvent } from 'react';
import { type ProjectGradientId, projectGradientStyle } from '../identity/project-gradient';
import { Icon, type IconGlyph } from '../kit';
import { Wordmark } from '../kit/wordmark';
import './first-project-landing.css';

interface ChoiceProps {
  icon: IconGlyph;
  /**
   * Goes to `projectGradientStyle`, whose result becomes the inline style of the button.
   */
  gradient: ProjectGradientId;
  title: string;
  description: string;
  onChoose(): void;
}

function Choice({ icon, gradient, title, description, onChoose }: ChoiceProps) {
  return (
    <button
      type="button"
      className="first-project__choice"
      style={projectGradientStyle(gradient)}
      onClick={onChoose}
    >
      <span className="first-project__tile">
        <Icon icon={icon} size={20} />
      </span>
      <span className="first-project__text">
        <b>{title}</b>
        <span>{description}</span>
      </span>
      <Icon icon={ArrowRight} size={16} />
    </button>
  );
}

/** Moves the highlight on the logo to the pointer. */
function followPointer({
  currentTarget,
  clientX,
  clientY,
  pointerType,
}: PointerEvent<HTMLElement>) {
  // A finger doesn't hover, so the highlight stays where it was.
  if (pointerType === 'touch') return;
  // The pointer and the rectangle are both measured from the window's edge, so their difference is
  // the position inside the box: a pointer at 350 over a box that starts at 300 gives `50px`. The
  // box is measured on each move, because scrolling or resizing can shift it.
  const { left, top } = currentTarget.getBoundingClientRect();
  currentTarget.style.setProperty('--logo-x', `${clientX - left}px`);
  currentTarget.style.setProperty('--logo-y', `${clientY - top}px`);
}

interface FirstProjectLandingProps {
  onCreateProject(): void;
  onImportProject(): void;
}

/** The start page of a user who has no projects yet. */
export function FirstProjectLanding({
  onCreateProject,
  onImportProject,
}: FirstProjectLandingProps) {
  return (
    <main className="sheet first-project" aria-label="Get started with Vostrel">
      <div className="first-project__body">
        <div className="first-project__mark" onPointerMove={followPointer}>
          <Wordmark />
        </div>
        <Choice
          icon={FolderPlus}
          gradient={1}
          title="Create new Project"
          description="Create a fresh new project and start your project"
          onChoose={onCreateProject}
        />
        <Choice
          icon={FolderInput}
          gradient={3}
          title="Import existing Project"
          description="Import the project that you already created and start working on it."
          onChoose={onImportProject}
        />
      </div>
    </main>
  );
}
