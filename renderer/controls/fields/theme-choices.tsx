import { Check } from '#icon/Check';
import { THEME_CATALOG } from '../../state/themes';
import { useWorkspaceStore } from '../../state/workspace-store';
import { Choice, ChoiceGroup } from './choices';

/** Chooses the theme of all windows. */
export function ThemeChoices({ label, className = '' }: { label: string; className?: string }) {
  const theme = useWorkspaceStore((state) => state.theme);
  return (
    <ChoiceGroup label={label} className={`themes ${className}`}>
      {THEME_CATALOG.map(({ id, label: name }) => (
        <Choice
          key={id}
          isChosen={id === theme}
          themePreview={id}
          onChoose={() => useWorkspaceStore.getState().setTheme(id)}
        >
          <i className="swatch" />
          {name}
          {id === theme && <Check className="icon" weight="bold" />}
        </Choice>
      ))}
    </ChoiceGroup>
  );
}
