type Path = string | null | undefined;

/** Whether two absolute paths name one place, however they are written. An absent or empty path equals none. */
export function sameWorkspacePath(a: Path, b: Path, platform: string): boolean {
  const key = (path: Path) => {
    const plain = (path ?? '').replaceAll('\\', '/').replace(/\/+$/, '');
    return platform === 'win32' ? plain.toLowerCase() : plain;
  };
  return key(a) !== '' && key(a) === key(b);
}
