const PETAL = 'M16 15C12.2 11.5 11.6 5.5 16 .5C20.4 5.5 19.8 11.5 16 15Z';
const QUARTERS = [0, 90, 180, 270];

/** The application's mark: a flower of eight petals. */
export function LindormelLogo({ size }: { size: number }) {
  return (
    <svg className="logo" viewBox="0 0 32 32" width={size} height={size} aria-hidden="true">
      {QUARTERS.map((turn) => (
        <path key={turn} d={PETAL} opacity=".38" transform={`rotate(${turn + 45} 16 16)`} />
      ))}
      {QUARTERS.map((turn) => (
        <path key={turn} d={PETAL} transform={`rotate(${turn} 16 16)`} />
      ))}
      <circle cx="16" cy="16" r="3" strokeWidth="1.6" />
    </svg>
  );
}
