/*
 * Asks what to build, naming the project unless its name is missing or blank.
 */
import './landing.css';

/** The heading of an empty chat. */
export function ChatLanding({ projectName }: { projectName?: string | null }) {
  const name = projectName?.trim();
  return (
    <header className="chat-landing">
      <h1>{name ? `What you want to build on ${name}` : 'What do you want to build?'}</h1>
    </header>
  );
}
