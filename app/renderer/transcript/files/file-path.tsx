import './file-path.css';

/** Shows a path with its file name emphasized. */
export function FilePath({ path }: { path: string }) {
  const nameStart = path.lastIndexOf('/') + 1;
  return (
    <>
      <span className="file-path__folders">{path.slice(0, nameStart)}</span>
      <span className="file-path__name">{path.slice(nameStart)}</span>
    </>
  );
}
