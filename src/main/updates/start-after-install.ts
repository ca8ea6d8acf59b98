/**
 * Opens a package in the system's installer, and starts the app once that one is through. For `sh`, since the
 * app's own Node is replaced meanwhile. Its arguments: the package's file, then what starts the app.
 *
 * The installer tells nobody how it went: the package manager is asked each second, for a quarter of an hour.
 * Who declines starts the app again. Only when no installer opens is the old build back by itself.
 */
export const START_AFTER_INSTALL = `
file=$1
shift
xdg-open "$file" || exec "$@"
name=$(dpkg-deb --field "$file" Package) || exit
version=$(dpkg-deb --field "$file" Version)
for second in $(seq 900); do
  state=$(dpkg-query --show --showformat '\${db:Status-Status} \${Version}' "$name")
  if [ "$state" = "installed $version" ]; then exec "$@"; fi
  sleep 1
done
`;
