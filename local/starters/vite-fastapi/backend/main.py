from pathlib import Path

from fastapi import FastAPI
from fastapi.staticfiles import StaticFiles

app = FastAPI(title="Your new app")


@app.get("/api/status")
def status() -> dict[str, str]:
    return {"status": "ready"}


# The built page; while developing, Vite serves it.
page = Path(__file__).parent.parent / "frontend" / "dist"
if page.is_dir():
    app.mount("/", StaticFiles(directory=page, html=True))
