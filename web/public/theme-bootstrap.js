// Runs before the styles, so that a page that somebody wants dark never shows bright for a moment.
{
  const { dataset, style } = document.documentElement;
  let kept = null;
  try {
    kept = localStorage.getItem('plosket-theme');
  } catch {
    // without storage, the system's choice holds
  }
  const ofSystem = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
  const isChosen = kept === 'light' || kept === 'dark';
  dataset.themePreference = isChosen ? kept : 'system';
  dataset.theme = isChosen ? kept : ofSystem;
  style.colorScheme = dataset.theme;
}
