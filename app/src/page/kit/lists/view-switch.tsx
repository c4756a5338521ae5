interface ViewSwitchProps<View extends string> {
  label: string
  views: readonly View[]
  shown: View
  labelOf: (view: View) => string
  onShow: (view: View) => void
}

/** Leads from one of a screen's lists to another. */
export const ViewSwitch = <View extends string>({ label, views, shown, labelOf, onShow }: ViewSwitchProps<View>) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset would need a legend that nobody is to see
  <div className="switch" role="group" aria-label={label}>
    {views.map(view => (
      <button key={view} type="button" className="button" aria-pressed={view === shown} onClick={() => onShow(view)}>
        {labelOf(view)}
      </button>
    ))}
  </div>
)
