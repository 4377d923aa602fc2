import { Check } from '#icon/Check';
import { useSettingsStore } from '../../state/settings-store';
import { THEME_CATALOG } from '../../state/themes';
import { Choice, ChoiceGroup } from './choices';

/** Chooses the theme of all windows. */
export function ThemeChoices({ label, className = '' }: { label: string; className?: string }) {
  const theme = useSettingsStore((state) => state.theme);
  return (
    <ChoiceGroup label={label} className={`themes ${className}`}>
      {THEME_CATALOG.map(({ id, label: name }) => (
        <Choice
          key={id}
          isChosen={id === theme}
          themePreview={id}
          onChoose={() => useSettingsStore.getState().setTheme(id)}
        >
          <i className="swatch" />
          {name}
          {id === theme && <Check className="icon" weight="bold" />}
        </Choice>
      ))}
    </ChoiceGroup>
  );
}
