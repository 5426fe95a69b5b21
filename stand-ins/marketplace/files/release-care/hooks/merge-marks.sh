# Fails when a file still holds the marks of a merge that nobody finished.
found=$(grep -rIl --exclude-dir=.git --exclude-dir=node_modules '^<<<<<<< ' . 2>/dev/null)
if [ -n "$found" ]; then
  echo "Merge marks are left in:"
  echo "$found"
  exit 1
fi
echo "No merge marks are left."
