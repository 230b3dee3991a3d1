tessarin_folder(raster)
