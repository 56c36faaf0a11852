# Stands in for the platform's script.
